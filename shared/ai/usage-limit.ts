const PREFIX = 'agent-limit-reached:'

/** Returns the error of an agent whose subscription is used up until the given time. */
export const toLimitError = (resetsAtMs: number, message: string): string =>
  `${PREFIX}${resetsAtMs}:${message}`

/**
 * Tells from the error of a thread, or of any work that an agent did, when the agent can go on. Null if it failed for another reason
 * than a used-up subscription, or if nobody knows how long that lasts.
 */
export function findLimitReset(error: string | null | undefined): number | null {
  const [, time] = new RegExp(`${PREFIX}(\\d+):`).exec(error ?? '') ?? []
  return time ? Number(time) : null
}
