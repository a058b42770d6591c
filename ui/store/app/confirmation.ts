import { toErrorMessage } from '@shared/errors.ts'

export interface ConfirmationOptions {
  title: string
  description?: string
  confirmLabel?: string
  cancelLabel?: string
  /** A third button, between the other two. */
  secondaryLabel?: string
  confirmColor?: 'primary' | 'warning' | 'error'
  /** What is asked is still being found out: until then it can only be called off. */
  isPending?: boolean
  /** Something was ordered before, and waits: who goes on elsewhere has not called it off. */
  needsAnswer?: boolean
}
export type ConfirmationAnswer = boolean | 'secondary'
/** What is to be asked by now; null when there is nothing to ask any more. */
type CurrentQuestion = () => ConfirmationOptions | null
type Presenter = (options: ConfirmationOptions, current?: CurrentQuestion) => Promise<ConfirmationAnswer>

let present: Presenter = () => Promise.resolve(false)

/** The shell hands over the dialog at its start: the store itself knows no components. */
export function setConfirmationPresenter(presenter: Presenter): void {
  present = presenter
}
/** True for confirm, false for cancel or any other way out. With `current` the question follows what it is about. */
export function askConfirmation(
  options: ConfirmationOptions,
  current?: CurrentQuestion,
): Promise<ConfirmationAnswer> {
  return current ? present(options, current) : present(options)
}

/** Before a text goes to where somebody else wrote meanwhile: true to see both first, "secondary" to replace theirs. */
export const askAboutNewerText = (): Promise<ConfirmationAnswer> =>
  askConfirmation({
    title: 'This text was changed since',
    description: 'Somebody else changed it while you were writing. Your text would replace theirs.',
    confirmLabel: 'Show both',
    secondaryLabel: 'Replace',
  })

/** What a dialog takes of a question that the backend asks, whatever else stands in its record. */
export function pickConfirmationProps({
  title,
  description,
  confirmLabel,
  cancelLabel,
  confirmColor,
}: ConfirmationOptions): ConfirmationOptions {
  return { title, description, confirmLabel, cancelLabel, confirmColor }
}
export function formatRefusalMessage(error: unknown, kind: string): string {
  const message = error === null || error === undefined ? '' : toErrorMessage(error).trim()
  return message || `This ${kind} request was refused.`
}
