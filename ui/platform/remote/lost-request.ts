/** Error for a request that was lost because the connection to the computer broke. The computer hasn't refused it. */
export class LostRequest extends Error {
  readonly remoteTransport = true

  constructor(
    message: string,
    /** Whether the request wasn't even sent. It then can't have been carried out. */
    readonly isUnsent = false,
  ) {
    super(message)
  }
}
export const isRequestLost = (error: unknown): boolean => error instanceof Error && 'remoteTransport' in error
export const isRequestUnsent = (error: unknown): boolean =>
  isRequestLost(error) && (error as Partial<LostRequest>).isUnsent === true
