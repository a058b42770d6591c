/** What a paired device asked was lost on its way; nobody refused it. */
export class LostRequest extends Error {
  readonly remoteTransport = true

  constructor(
    message: string,
    /** It never left, so it can't have come either. */
    readonly isUnsent = false,
  ) {
    super(message)
  }
}
export const isRequestLost = (error: unknown): boolean => error instanceof Error && 'remoteTransport' in error
export const isRequestUnsent = (error: unknown): boolean =>
  isRequestLost(error) && (error as Partial<LostRequest>).isUnsent === true
