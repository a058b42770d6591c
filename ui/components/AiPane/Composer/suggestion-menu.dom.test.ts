/*
 * Tests the suggestion extension in a real editor with a minimal schema, without the components
 * that draw the list. Rows come from refs or fixed arrays, text is inserted by editor commands,
 * and keys are dispatched as DOM events on the editor's element. The tests cover an Enter that
 * comes before the search results, an Enter that must not be taken by the list, and a selection
 * that survives a new order of rows. Each test sends a focus event before it inserts text, because
 * the menu counts as open only while the editor has focus.
 */
import { Editor } from '@tiptap/core'
import Document from '@tiptap/extension-document'
import Paragraph from '@tiptap/extension-paragraph'
import Text from '@tiptap/extension-text'
import { expect, test } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import type { Task } from '@shared/contract/task-records.ts'
import { createSuggestionExtension } from './suggestion-menu.ts'
import { meansTask } from './useTaskMentions.ts'

test.each([
  [['package.json'], '', 'see package.json'],
  [[], '', 'see @pack'],
  [['package.json'], 'et', 'see @packet'],
])(
  'Enter during the search picks the first of the files %j, unless %j is typed meanwhile',
  async (found, typed, text) => {
    const files = ref<string[]>([])
    const isSearching = ref(true)
    // No component owns the menu's watchers here, so a scope collects them and `stop()` ends them
    // after the test.
    const scope = effectScope()
    const { extension } = scope.run(() =>
      createSuggestionExtension({
        name: 'files',
        char: '@',
        label: 'Files',
        isSearching: () => isSearching.value,
        // Keeps the list open while it has no rows. A closed list would leave Enter to the editor,
        // which would break the line.
        emptyText: () => 'Nothing',
        rows: () =>
          files.value.map(label => ({
            key: label,
            label,
            pick: (editor, range) => void editor.commands.insertContentAt(range, label),
          })),
      }),
    )!
    const element = document.body.appendChild(document.createElement('div'))
    const editor = new Editor({ element, extensions: [Document, Paragraph, Text, extension] })
    const press = (key: string) =>
      editor.view.dom.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
    editor.view.dom.dispatchEvent(new FocusEvent('focus'))
    editor.commands.insertContent('see @pack')
    await nextTick()
    press('Enter')
    editor.commands.insertContent(typed)
    files.value = found
    // Ends the search in the same tick as the files arrive. The watcher that picks for the early
    // Enter runs afterwards and already sees the first row.
    isSearching.value = false
    await nextTick()
    expect(editor.getText()).toBe(text)
    editor.destroy()
    scope.stop()
  },
)

test.each([
  ['for #dis', true],
  ['for #Disc', true],
  ['for #2', true],
  // No task is meant by the number of another task, a colour or a lone "#", so Enter sends the prompt.
  ['for #12', false],
  ['in #fff', false],
  ['in #c0de', false],
  ['a #', false],
])('after %j Enter picks the task: %j', async (text, isTaken) => {
  const task = { number: 2, title: 'Round totals, discount codes' } as Task
  let picked = 0
  const scope = effectScope()
  const { extension, menu } = scope.run(() =>
    createSuggestionExtension({
      name: 'tasks',
      char: '#',
      label: 'Tasks',
      requiresNavigation: true,
      // The same row is offered for any query, so only `isBestMatch` decides whether it is
      // highlighted and Enter is taken.
      rows: query => [
        {
          key: 'task',
          label: '#2',
          isBestMatch: meansTask(task, query),
          pick(composer, range) {
            picked += 1
            composer.commands.deleteRange(range)
          },
        },
      ],
    }),
  )!
  const element = document.body.appendChild(document.createElement('div'))
  const editor = new Editor({ element, extensions: [Document, Paragraph, Text, extension] })
  editor.view.dom.dispatchEvent(new FocusEvent('focus'))
  editor.commands.insertContent(text)
  await nextTick()
  expect(menu.takesKeys).toBe(isTaken)
  editor.view.dom.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }),
  )
  expect(picked).toBe(Number(isTaken))
  // A pick deletes the range, so "for #dis" leaves "for ". An Enter that isn't taken reaches the
  // editor and splits the paragraph: `getText` joins the text and the new empty paragraph with two
  // line breaks.
  expect(editor.getText()).toBe(isTaken ? 'for ' : `${text}\n\n`)
  editor.destroy()
  scope.stop()
})

test('a row chosen with the arrow keys stays chosen when the list is reordered', async () => {
  const threads = ref(['prices', 'cart', 'docs'])
  const scope = effectScope()
  const { extension, menu } = scope.run(() =>
    createSuggestionExtension({
      name: 'threads',
      char: '@',
      label: 'Threads',
      rows: () => threads.value.map(label => ({ key: label, label, pick: () => {} })),
    }),
  )!
  const element = document.body.appendChild(document.createElement('div'))
  const editor = new Editor({ element, extensions: [Document, Paragraph, Text, extension] })
  editor.view.dom.dispatchEvent(new FocusEvent('focus'))
  editor.commands.insertContent('@')
  await nextTick()
  editor.view.dom.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true, cancelable: true }),
  )
  // The arrow key went from "prices" at 0 to "cart" at 1. Now "cart" is at 2, and index 1 would be
  // "prices".
  threads.value = ['docs', 'prices', 'cart']
  expect(menu.rows[menu.active]?.label).toBe('cart')
  editor.destroy()
  scope.stop()
})
