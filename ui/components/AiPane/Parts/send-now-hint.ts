/** What sending a prompt that waits does to the turn that runs. `isAsking`: the agent waits for an answer in it. */
export const sendNowHint = (isAsking: boolean): string =>
  isAsking
    ? 'Send now. Rejects what the agent asks for.'
    : 'Send now. Interrupts the current step. A file edit or command in progress may be cut off.'
