import { expect, test } from 'vitest'
import {
  documentAfter,
  joinDocuments,
  joinDrafts,
  plainTextDocument,
  serializePromptDoc,
} from './prompt-document.ts'

test.each([1, 3, 100, 101, 3000])('of %d pasted lines none is lost or joined, empty ones included', count => {
  const text = Array.from({ length: count }, (_, line) => (line % 7 === 3 ? '' : `line ${line}`)).join('\n')
  const { content = [] } = plainTextDocument(text)
  expect(content.length).toBeLessThan(200)
  // Text alone is sent without being taken apart.
  const file = { type: 'paragraph', content: [{ type: 'mention', attrs: { id: 'log.txt' } }] }
  const sent = serializePromptDoc({ type: 'doc', content: [...content, file] }, () => null)
  expect(sent?.instructionText).toBe(`${text}\n@log.txt`)
})

test('a draft that goes on with the kept one stands there once, another one below it', () => {
  const join = (kept: string, typed: string) =>
    joinDrafts({ text: kept, document: null }, { text: typed, document: null }).text
  expect(join('Shipping is free', 'Shipping is free from 50\nAlso returns')).toBe(
    'Shipping is free from 50\nAlso returns',
  )
  expect([join('Shipping', 'Returns'), join('', 'Returns')]).toEqual(['Shipping\nReturns', 'Returns'])
  // In the middle of a sentence.
  expect([join('Shipping', ' is'), join('Shipping ', 'is'), join('Shipping', ' ')]).toEqual([
    'Shipping is',
    'Shipping is',
    'Shipping ',
  ])
  const [kept, typed] = ['Shipping', ' is free\nReturns']
  expect(join(kept, typed)).toBe(kept + typed)
  expect(joinDocuments(plainTextDocument(kept), plainTextDocument(typed)).content).toHaveLength(2)
})

test('what failed and what was begun below it are told apart, unless it was changed', () => {
  const [failed, next] = [plainTextDocument('Free shipping'), plainTextDocument('Returns')]
  const joined = joinDocuments(failed, next)
  expect(documentAfter(joined, failed)).toEqual(next)
  expect(documentAfter(failed, failed)).toBeNull()
  expect(documentAfter(joined, plainTextDocument('Shipping'))).toBeNull()
})
