import { expect, test } from 'vitest'
import { plainTextDocument, serializePromptDoc } from './prompt-document.ts'

test.each([1, 3, 100, 101, 3000])('of %d pasted lines none is lost or joined, empty ones included', count => {
  const text = Array.from({ length: count }, (_, line) => (line % 7 === 3 ? '' : `line ${line}`)).join('\n')
  const { content = [] } = plainTextDocument(text)
  expect(content.length).toBeLessThan(200)
  // Text alone is sent without being taken apart.
  const file = { type: 'paragraph', content: [{ type: 'mention', attrs: { id: 'log.txt' } }] }
  const sent = serializePromptDoc({ type: 'doc', content: [...content, file] }, () => null)
  expect(sent?.instructionText).toBe(`${text}\n@log.txt`)
})
