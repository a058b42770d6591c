/*
 * Checks that text survives the way into an editor document and back, and that two drafts or
 * documents are joined without doubling or losing text. Documents are built with
 * `plainTextDocument`, so its paragraph layout matters to the later tests too.
 */
import { expect, test } from 'vitest'
import {
  documentAfter,
  joinDocuments,
  joinDrafts,
  plainTextDocument,
  serializePromptDoc,
} from './prompt-document.ts'

// The counts surround the limit: 100 lines still get one paragraph each, while 101 lines are
// grouped by 25 into 5 paragraphs.
test.each([1, 3, 100, 101, 3000])('%d pasted lines stay separate, including empty ones', count => {
  const text = Array.from({ length: count }, (_, line) => (line % 7 === 3 ? '' : `line ${line}`)).join('\n')
  const { content = [] } = plainTextDocument(text)
  // The largest case, 3000 lines, makes 120 paragraphs.
  expect(content.length).toBeLessThan(200)
  // The mention makes `serializePromptDoc` serialize the document: it returns null for plain text.
  const file = { type: 'paragraph', content: [{ type: 'mention', attrs: { id: 'log.txt' } }] }
  const sent = serializePromptDoc({ type: 'doc', content: [...content, file] }, () => null)
  expect(sent?.instructionText).toBe(`${text}\n@log.txt`)
})

test('joinDrafts keeps one copy when the typed draft continues the kept one, and puts others below it', () => {
  const join = (kept: string, typed: string) =>
    joinDrafts({ text: kept, document: null }, { text: typed, document: null }).text
  expect(join('Shipping is free', 'Shipping is free from 50\nAlso returns')).toBe(
    'Shipping is free from 50\nAlso returns',
  )
  expect([join('Shipping', 'Returns'), join('', 'Returns')]).toEqual(['Shipping\nReturns', 'Returns'])
  // A space where two parts meet means that the second part continues the sentence.
  expect([join('Shipping', ' is'), join('Shipping ', 'is'), join('Shipping', ' ')]).toEqual([
    'Shipping is',
    'Shipping is',
    'Shipping ',
  ])
  const [kept, typed] = ['Shipping', ' is free\nReturns']
  expect(join(kept, typed)).toBe(kept + typed)
  // The space puts ` is free` into the paragraph of `Shipping`, so two paragraphs remain instead
  // of three.
  expect(joinDocuments(plainTextDocument(kept), plainTextDocument(typed)).content).toHaveLength(2)
})

test('documentAfter finds what was typed below a restored prompt, unless the prompt was edited', () => {
  const [failed, next] = [plainTextDocument('Free shipping'), plainTextDocument('Returns')]
  const joined = joinDocuments(failed, next)
  // The joined document starts with exactly the paragraphs of `failed`, so what follows them is
  // returned.
  expect(documentAfter(joined, failed)).toEqual(next)
  expect(documentAfter(failed, failed)).toBeNull()
  expect(documentAfter(joined, plainTextDocument('Shipping'))).toBeNull()
})
