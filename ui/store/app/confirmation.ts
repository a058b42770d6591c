import { toErrorMessage } from '@shared/errors.ts'

export interface ConfirmationOptions {
  title: string
  description?: string
  confirmLabel?: string
  cancelLabel?: string
  secondaryLabel?: string
  confirmColor?: 'primary' | 'warning' | 'error'
  /** The question is still being prepared, so the user can only cancel it. */
  isPending?: boolean
  /** Clicking outside doesn't cancel the question, because an action is waiting for the answer. */
  needsAnswer?: boolean
  /** The question may appear while the person types, so no button has the focus, and Enter answers nothing. */
  comesUnasked?: boolean
}
export type ConfirmationAnswer = boolean | 'secondary'
/** Returns the current question, or null once the question is obsolete. */
type CurrentQuestion = () => ConfirmationOptions | null
type Presenter = (options: ConfirmationOptions, current?: CurrentQuestion) => Promise<ConfirmationAnswer>

let present: Presenter = () => Promise.resolve(false)

/** Sets the function that shows questions. The application shell passes it, because the store doesn't import components. */
export function setConfirmationPresenter(presenter: Presenter): void {
  present = presenter
}
/** Resolves with true if confirmed, and with false if cancelled or closed. `current` updates the question while it is open. */
export function askConfirmation(
  options: ConfirmationOptions,
  current?: CurrentQuestion,
): Promise<ConfirmationAnswer> {
  return current ? present(options, current) : present(options)
}

/**
 * Asks before a text is saved over a newer one of somebody else. True means to show both versions, "secondary" to replace theirs.
 */
export const askAboutNewerText = (): Promise<ConfirmationAnswer> =>
  askConfirmation({
    title: 'This text was changed since',
    description: 'Somebody else changed it while you were writing. Your text would replace theirs.',
    confirmLabel: 'Show both',
    secondaryLabel: 'Replace',
  })

/** Picks the fields of a question that the backend has sent, and drops unknown ones. */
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
