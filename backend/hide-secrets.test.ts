/*
 * Runs SecretFilter on single named values and on argument lists, and compares the cleaned text
 * with the expected one.
 */
import { expect, test } from 'vitest'
import { namedArguments, SecretFilter } from './hide-secrets.ts'

// In the third column, true means the whole value is replaced, a string is the text that remains,
// and false means nothing changes.
test.each([
  ['OPENAI_API_KEY', 'abcdefgh1234', true],
  ['dbPassword', 'correct horse', true],
  ['NPM_CONFIG__AUTH', 'dXNlcjpwYXNz', true],
  ['SOMETHING', 'ghp_0123456789abcdefghij', true],
  ['DATABASE', 'postgres://me:hunter2hunter2@db/x', 'postgres://me:•••@db/x'],
  ['GIT_AUTHOR_NAME', 'Jane Developer', false],
  ['AUTH_MODE', 'production', false],
  ['SSH_AUTH_SOCK', '/run/user/1000/keyring', false],
  ['KEYBOARD_LAYOUT', 'de-latin1-nodeadkeys', false],
])('%s=%s is hidden: %s', (name, value, hidden) => {
  const shown = new SecretFilter([[name, value]]).clean(`(${value})`)
  expect(shown).toBe(`(${hidden === true ? '•••' : hidden || value})`)
})

test('secrets among arguments are found, and the beginning of a possible secret is held back', () => {
  // "serve-all" follows an argument that already has its value after "=", so it gets an empty
  // name.
  const filter = new SecretFilter(
    namedArguments(['--api-key', 'first-secret', '--token=second-secret', 'serve-all']),
  )
  expect(filter.clean('first-secret second-secret serve-all')).toBe('••• ••• serve-all')
  expect(filter.countOpen('It is first-se')).toBe('first-se'.length)
  expect(filter.countOpen('It is first-rate')).toBe(0)
})
