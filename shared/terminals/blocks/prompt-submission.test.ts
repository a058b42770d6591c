/*
 * Checks how text is encoded for a shell prompt and read back, and how single words are quoted.
 */
import { expect, test } from 'vitest'
import { encodePromptSubmission, quoteShellWord, readPromptSubmission } from './prompt-submission.ts'

test.each([
  ['one line is typed', 'ls -l', true, '\x05\x15ls -l\r'],
  ['several are pasted', 'a\r\nb', true, '\x05\x15\x1b[200~a\nb\x1b[201~\r'],
  ['several without a paste', 'a\nb', false, '\x05\x15a\rb\r'],
  ['a tab would complete', 'a\tb', true, '\x05\x15\x1b[200~a\tb\x1b[201~\r'],
  ['a tab without a paste', 'a\tb', false, '\x05\x15a\x16\tb\r'],
])('%s', (_, text, bracketedPaste, sent) => {
  expect(encodePromptSubmission(text, { bracketedPaste })).toBe(sent)
  // Line breaks come back as a plain newline, so the carriage return is dropped from the expected
  // text.
  expect(readPromptSubmission(sent)).toBe(text.replace('\r', ''))
})

test('text cannot end its own paste and run commands', () => {
  const sent = encodePromptSubmission('echo a\x1b[201~\rrm -r b\nc', { bracketedPaste: true })!
  // The first end mark is the final one: the mark inside the text lost its escape character and is
  // now ordinary text.
  expect(sent.indexOf('\x1b[201~')).toBe(sent.length - '\x1b[201~\r'.length)
  expect(sent.indexOf('\r')).toBe(sent.length - 1)
})

test('blank text is not sent, and typed keys are not read as a submission', () => {
  expect(encodePromptSubmission(' \n ', { bracketedPaste: true })).toBeNull()
  // It lacks the keys that clear the line, with which each submission begins.
  expect(readPromptSubmission('ls\r')).toBeNull()
})

test.each([
  ['src/main.ts', 'src/main.ts'],
  ["it's here", "'it'\\''s here'"],
  ['', "''"],
])('%s as a word', (text, word) => expect(quoteShellWord(text)).toBe(word))
