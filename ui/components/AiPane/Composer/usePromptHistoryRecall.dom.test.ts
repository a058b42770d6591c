import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { Editor } from '@tiptap/core'
import Document from '@tiptap/extension-document'
import Paragraph from '@tiptap/extension-paragraph'
import Text from '@tiptap/extension-text'
import { UndoRedo } from '@tiptap/extensions'
import { expect, onTestFinished, test } from 'vitest'
import { plainTextDocument } from '@/model/ai/prompt/prompt-document.ts'
import { composerText, takeWordBack } from './composer-document.ts'
import { usePromptHistoryRecall } from './usePromptHistoryRecall.ts'

function openEditor(text: string): Editor {
  const extensions = [Document, Paragraph, Text, UndoRedo]
  const editor = new Editor({ extensions, content: plainTextDocument(text) })
  // An editor that is left open would access the document after the test's end.
  onTestFinished(() => editor.destroy())
  return editor
}
const plain = (text: string) => ({ document: plainTextDocument(text), attachments: [] })
const historyOf = (entries: readonly string[]) => ({
  countEntries: () => entries.length,
  entryAt: (index: number) => plain(entries[index]!),
})
const file = (id: string) => ({ id }) as AiAttachment

test.each([
  ['belongs to the draft is put aside with it', 'a draft', []],
  ['has no text stays attached', '', ['own']],
])('a prompt is recalled with its files, and a file that %s', (_, written, own) => {
  const editor = openEditor(written)
  let files = [file('own')]
  const recall = usePromptHistoryRecall({
    editor: () => editor,
    countEntries: () => 2,
    entryAt: index => (index ? plain('plain') : { ...plain('with a log'), attachments: [file('log')] }),
    isDisabled: () => false,
    files: {
      waiting: () => files,
      change: next => (files = next),
    },
  })
  const press = (key: string) => {
    recall.handleKeyDown(new KeyboardEvent('keydown', { key }))
    return [composerText(editor), ...files.map(({ id }) => id)]
  }
  editor.commands.setTextSelection(1)
  expect(press('ArrowUp')).toEqual(['plain', ...own])
  expect(press('ArrowUp')).toEqual(['with a log', ...own, 'log'])
  expect(press('ArrowDown')).toEqual(['plain', ...own])
  expect(press('ArrowDown')).toEqual([written, 'own'])
})

test('ArrowUp finds the draft after a recalled prompt was sent', () => {
  const editor = openEditor('half a')
  const history = ['old']
  const recall = usePromptHistoryRecall({
    editor: () => editor,
    ...historyOf(history),
    isDisabled: () => false,
  })
  const press = (key: string) => {
    recall.handleKeyDown(new KeyboardEvent('keydown', { key }))
    return composerText(editor)
  }
  const send = () => {
    recall.reset()
    history.push(composerText(editor))
    editor.commands.clearContent()
  }
  editor.commands.setTextSelection(1)
  expect(press('ArrowUp')).toBe('old')
  send()
  expect([press('ArrowUp'), press('ArrowUp'), press('ArrowDown')]).toEqual(['half a', 'old', 'half a'])
  send()
  // The draft has been sent, so it is recalled as a sent prompt, not a second time as a draft.
  expect([press('ArrowUp'), press('ArrowUp')]).toEqual(['half a', 'old'])
})

test('ArrowDown leads from an edited recalled prompt to the draft, and ArrowUp back to the edited one', () => {
  const editor = openEditor('and push it')
  const recall = usePromptHistoryRecall({
    editor: () => editor,
    ...historyOf(['older', 'old']),
    isDisabled: () => false,
  })
  const press = (key: string) => {
    recall.handleKeyDown(new KeyboardEvent('keydown', { key }))
    return composerText(editor)
  }
  editor.on('update', recall.edit)
  editor.commands.setTextSelection(1)
  expect([press('ArrowUp'), press('ArrowUp')]).toEqual(['old', 'older'])
  editor.commands.insertContent(' x')
  editor.commands.insertContent('y')
  expect([press('ArrowDown'), press('ArrowDown')]).toEqual(['and push it', 'and push it'])
  editor.commands.setTextSelection(1)
  expect([press('ArrowUp'), press('ArrowUp'), press('ArrowDown')]).toEqual(['older xy', 'old', 'older xy'])
  // After sending, ArrowDown finds no newer prompt.
  editor.commands.insertContent('z')
  recall.reset()
  editor.commands.clearContent(true)
  expect(press('ArrowDown')).toBe('')
})

test('recalling a queued prompt opens its editor and restores the draft', () => {
  const editor = openEditor('half a')
  const corrected: string[] = []
  const recall = usePromptHistoryRecall({
    editor: () => editor,
    countEntries: () => 3,
    entryAt: index => ({ ...plain(['old', 'waits', 'new'][index]!), ...(index === 1 && { queueId: 'q' }) }),
    isDisabled: () => false,
    // The first ArrowUp opens the queued prompt's editor. If the text is left unchanged there, the next one recalls a copy.
    correctQueued: id => corrected.length === 0 && corrected.push(id) > 0,
  })
  const up = () => {
    recall.handleKeyDown(new KeyboardEvent('keydown', { key: 'ArrowUp' }))
    return composerText(editor)
  }
  editor.commands.setTextSelection(1)
  expect([up(), up(), corrected]).toEqual(['new', 'half a', ['q']])
  editor.commands.setTextSelection(1)
  expect([up(), up(), up()]).toEqual(['new', 'waits', 'old'])
})

test('ArrowUp recalls the last prompt even if everything is selected in the empty editor', () => {
  const editor = openEditor('')
  const recall = usePromptHistoryRecall({
    editor: () => editor,
    ...historyOf(['run it']),
    isDisabled: () => false,
  })
  editor.commands.selectAll()
  recall.handleKeyDown(new KeyboardEvent('keydown', { key: 'ArrowUp' }))
  expect(composerText(editor)).toBe('run it')
})

test('takeWordBack deletes one word, and undo restores only that', () => {
  const editor = openEditor('look at\nsrc/cart.ts:3 ')
  editor.commands.setTextSelection(editor.state.doc.content.size - 1)
  const left = [1, 2, 3].map(() => {
    takeWordBack(editor)
    return composerText(editor)
  })
  expect(left).toEqual(['look at\n', 'look at', 'look '])
  editor.commands.undo()
  expect(composerText(editor)).toBe('look at')
})
