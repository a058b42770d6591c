const NAMED_SECRET = /key|token|secret|passw|auth|credential/i
const MIN_LENGTH = 8
export const HIDDEN = '•••'

/**
 * Takes the secrets that an agent was started with out of all it says: agents put keys into their error messages, and
 * what they say is stored and shown.
 */
export function createSecretFilter(
  values: readonly (readonly [name: string, value: string | undefined])[],
): (text: string) => string {
  const secrets = values
    .filter(([name, value]) => NAMED_SECRET.test(name) && (value?.trim().length ?? 0) >= MIN_LENGTH)
    // A path leads to a secret but isn't one, and agents must be able to name it.
    .filter(([, value]) => !/^([/~]|[A-Z]:\\)/i.test(value!))
    .map(([, value]) => JSON.stringify(value!.trim().replace(/^(bearer|basic) /i, '')).slice(1, -1))
  return text =>
    secrets.reduce((left, secret) => (left.includes(secret) ? left.replaceAll(secret, HIDDEN) : left), text)
}
