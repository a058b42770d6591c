/** Says how sending a queued prompt now affects the running turn. `isAsking`: the turn waits for an answer. */
export const sendNowHint = (isAsking: boolean): string =>
  isAsking
    ? 'Send now. Rejects what the agent asks for.'
    : 'Send now. Interrupts the current step. A file edit or command in progress may be cut off.'
