/** The request of a paired device was lost with its connection; it was not refused. */
export class LostRequest extends Error {
  readonly remoteTransport = true

  constructor(
    message: string,
    /** The request was never sent, so it can't have been carried out. */
    readonly isUnsent = false,
  ) {
    super(message)
  }
}
export const isRequestLost = (error: unknown): boolean => error instanceof Error && 'remoteTransport' in error
export const isRequestUnsent = (error: unknown): boolean =>
  isRequestLost(error) && (error as Partial<LostRequest>).isUnsent === true
