import { expect, test } from 'vitest'
import { isInCodeContext } from './useEmojiSuggestion.ts'

test.each([
  ['run `a', true],
  ['run `a` ', false],
  ['a stray ` there\nand here ', false],
  ['```js\nconst a ', true],
  ['```js\nconst a\n```\nand ', false],
])('emoji are not offered in code: %j', (textBefore, isCode) => {
  expect(isInCodeContext(textBefore)).toBe(isCode)
})
