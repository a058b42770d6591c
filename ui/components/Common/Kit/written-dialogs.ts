import { onScopeDispose } from 'vue'

/** Each answers its title while something is written in it. */
type Dialog = () => string | null
const dialogs = new Set<Dialog>()

/** For as long as the component is there. */
export function noteWrittenDialog(dialog: Dialog): void {
  dialogs.add(dialog)
  onScopeDispose(() => dialogs.delete(dialog))
}
/** The titles of the dialogs whose words would go with the window. */
export const listWrittenDialogs = (): string[] => [...dialogs].flatMap(dialog => dialog() ?? [])
