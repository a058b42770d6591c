import { toErrorMessage } from '@shared/errors.ts'

export interface ConfirmationOptions {
  title: string
  description?: string
  confirmLabel?: string
  cancelLabel?: string
  secondaryLabel?: string
  confirmColor?: 'primary' | 'warning' | 'error'
  /** The question is still being prepared, so it can only be cancelled. */
  isPending?: boolean
  /** An action waits for the answer, so clicking elsewhere doesn't cancel the question. */
  needsAnswer?: boolean
}
export type ConfirmationAnswer = boolean | 'secondary'
/** The current question; null once it is obsolete. */
type CurrentQuestion = () => ConfirmationOptions | null
type Presenter = (options: ConfirmationOptions, current?: CurrentQuestion) => Promise<ConfirmationAnswer>

let present: Presenter = () => Promise.resolve(false)

/** Set by the application shell, as the store doesn't import components. */
export function setConfirmationPresenter(presenter: Presenter): void {
  present = presenter
}
/** True if confirmed, false if cancelled or closed. `current` updates the question while it is open. */
export function askConfirmation(
  options: ConfirmationOptions,
  current?: CurrentQuestion,
): Promise<ConfirmationAnswer> {
  return current ? present(options, current) : present(options)
}

/** Asks before overwriting a newer text of somebody else: true shows both versions, "secondary" replaces the other one. */
export const askAboutNewerText = (): Promise<ConfirmationAnswer> =>
  askConfirmation({
    title: 'This text was changed since',
    description: 'Somebody else changed it while you were writing. Your text would replace theirs.',
    confirmLabel: 'Show both',
    secondaryLabel: 'Replace',
  })

/** Picks the known fields of a question from the backend. */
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
