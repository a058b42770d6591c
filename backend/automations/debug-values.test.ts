import { expect, it } from 'vitest'
import { createSecretHider } from './debug-values.ts'

it.each([
  ['in JSON', { token: 'a"b\\c' }, JSON.stringify({ key: 'a"b\\c' }), '{"key":"•token•"}'],
  ['in a query', { token: 'a/b c?d' }, 'http://x/?t=a%2Fb%20c%3Fd', 'http://x/?t=•token•'],
  ['in a path', { token: 'a/b c?d' }, 'http://x/a/b%20c%3Fd', 'http://x/•token•'],
  ['without its last line break', { token: 'sesame\n' }, 'no sesame', 'no •token•'],
  ['as part of a list', { site: { logins: ['sesame'] } }, 'no sesame', 'no •site.logins.0•'],
  ['within a longer one', { one: 'open', two: 'open-sesame' }, 'open-sesame', '•two•'],
  ['that is cut in half', { token: 'sesame\ud83d' }, 'no sesame\ud83d', 'no •token•'],
  ['that may be any word', { token: 'no', isOn: true }, 'no, true', 'no, true'],
])('hides a value %s', (_where, variables, text, shown) => {
  expect(createSecretHider(variables)(text)).toBe(shown)
})
