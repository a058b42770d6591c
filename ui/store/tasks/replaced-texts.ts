import { listWords } from '@/model/app/texts/formats.ts'
import type { ShowUndoToast } from '../app/undo-toasts.ts'

interface SavedText {
  /** Name of the replaced text, such as "description". */
  name: string
  before: string | undefined
  after: string
}
const isLost = ({ after, before }: SavedText) => !!before?.trim() && !after.includes(before.trim())

/** Offers Undo when saving has removed text. Nobody needs it after a text was only continued. */
export function offerReplacedTexts(
  showUndoToast: ShowUndoToast,
  texts: readonly SavedText[],
  { of, undo }: { of: string; undo: () => unknown },
): void {
  const names = listWords(texts.filter(isLost).map(({ name }) => name))
  if (names) showUndoToast({ title: `Replaced the ${names}`, description: of, undo })
}
