import { Editor } from '@tiptap/core'
import Document from '@tiptap/extension-document'
import Paragraph from '@tiptap/extension-paragraph'
import Text from '@tiptap/extension-text'
import { UndoRedo } from '@tiptap/extensions'
import { afterEach, expect, test } from 'vitest'
import { createPaneContext, PROMPT_CONTEXT_CHAR_LIMIT } from '@/model/ai/prompt/pane-contexts.ts'
import { plainTextDocument } from '@/model/ai/prompt/prompt-document.ts'
import { applyComposerContent, composerText, forgetEdits } from './composer-document.ts'
import { composerPaste } from './composer-paste.ts'
import { mentionNode, paneContextNode } from './composer-nodes.ts'
import { paneContextSnapshots, usePromptContexts } from './usePromptContexts.ts'

let editor: Editor
afterEach(() => editor.destroy())
function open(content = '') {
  const extensions = [Document, Paragraph, Text, UndoRedo, mentionNode, paneContextNode]
  editor = new Editor({ extensions, content, editorProps: composerPaste })
  return usePromptContexts({ editor: () => editor as never, onAttachments: () => {} })
}
const contextOf = (length: number) => ({
  ...createPaneContext(
    '',
    { kind: 'file', path: 'a.ts', startLine: null, endLine: null },
    { tabId: '', paneId: '' },
  ),
  text: 'x'.repeat(length),
})

test('contexts are refused above the size limit, and removing one makes room', () => {
  const { contextError, insertContext } = open()
  const large = contextOf(PROMPT_CONTEXT_CHAR_LIMIT - 1)
  expect([large, large, contextOf(1)].map(insertContext)).toEqual([true, true, true])
  expect(paneContextSnapshots(editor)).toHaveLength(2)
  expect(insertContext(contextOf(1))).toBe(false)
  expect(contextError.value).toBe('This prompt already carries as much context as it can hold.')

  // Delete the space behind the last pill, then the first pill.
  editor.commands.keyboardShortcut('Backspace')
  editor.commands.setTextSelection(2)
  editor.commands.keyboardShortcut('Backspace')
  expect(paneContextSnapshots(editor).map(({ text }) => text.length)).toEqual([1])
  expect(insertContext(large)).toBe(true)
  expect(contextError.value).toBeNull()
})

test('a context inserted after a word is separated by a space', () => {
  const { insertContext } = open('fix')
  editor.commands.focus('end')
  for (const length of [1, 2]) insertContext({ ...contextOf(length), label: `part ${length}` })
  expect(editor.getText()).toBe('fix part 1 part 2 ')
})

test('a context that is cut and pasted is still sent with the prompt', () => {
  const { insertContext } = open()
  insertContext(contextOf(7))
  editor.commands.selectAll()
  const clipboardData = new DataTransfer()
  const send = (type: string) =>
    editor.view.dom.dispatchEvent(
      new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }),
    )
  send('cut')
  expect(paneContextSnapshots(editor)).toEqual([])
  send('paste')
  expect(paneContextSnapshots(editor).map(({ text }) => text)).toEqual(['xxxxxxx'])
})

test('one Backspace deletes a whole mention', () => {
  open()
  const mention = { type: 'mention', attrs: { target: { file: 'src/a.ts' }, label: 'a.ts' } }
  editor.commands.insertContent([{ type: 'text', text: 'see ' }, mention])
  expect(composerText(editor)).toBe('see @src/a.ts')
  editor.commands.keyboardShortcut('Backspace')
  expect(composerText(editor)).toBe('see ')
})

test('restoring a draft does not take the focus', async () => {
  const elsewhere = document.body.appendChild(document.createElement('input'))
  open()
  document.body.append(editor.view.dom.parentElement ?? editor.view.dom)
  elsewhere.focus()
  applyComposerContent(editor, plainTextDocument('then also'))
  // If the editor took the focus, it would do so in the next frame.
  await new Promise(requestAnimationFrame)
  await new Promise(requestAnimationFrame)
  expect([document.activeElement, composerText(editor)]).toEqual([elsewhere, 'then also'])
  editor.commands.insertContent(' this')
  expect(composerText(editor)).toBe('then also this')
  elsewhere.remove()
})

test('Ctrl+Z neither removes a restored draft nor brings back a sent prompt', () => {
  open()
  applyComposerContent(editor, plainTextDocument('a draft'))
  forgetEdits(editor)
  editor.commands.insertContent(' and more')
  editor.commands.undo()
  editor.commands.undo()
  expect(composerText(editor)).toBe('a draft')
  editor.commands.clearContent()
  forgetEdits(editor)
  editor.commands.undo()
  expect(composerText(editor)).toBe('')
})

test('Ctrl+Z restores the draft that a recalled prompt replaced', () => {
  open()
  editor.commands.insertContent('a draft')
  applyComposerContent(editor, plainTextDocument('a former prompt'))
  editor.commands.insertContent(' and more')
  editor.commands.undo()
  expect(composerText(editor)).toBe('a former prompt')
  editor.commands.undo()
  expect(composerText(editor)).toBe('a draft')
})

test.each([
  ['a\t1\nb\t2', '<table><tr><td>a</td><td>1</td></tr><tr><td>b</td><td>2</td></tr></table>'],
  ['if (x)\n    return', '<div>if (x)</div><div><span>    </span><span>return</span></div>'],
  ['see https://a.example', 'see <a href="https://a.example">the docs</a>'],
  ['see @src/a.ts', `<p>see <span data-ai-mention="" data-target='{"file":"src/a.ts"}'></span></p>`],
])('%j is pasted without its formatting', (text, html) => {
  open()
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  clipboardData.setData('text/html', html)
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  editor.view.dom.dispatchEvent(event)
  expect(composerText(editor)).toBe(text)
  expect(JSON.stringify(editor.getJSON()).includes('"mention"')).toBe(html.includes('mention'))
})
