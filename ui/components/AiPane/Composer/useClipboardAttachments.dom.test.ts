/*
 * Checks which pastes with a picture become attachments. Each case adds other texts to the same
 * image file, and only readable text in both the HTML and the plain text makes the handler leave
 * the paste alone.
 */
import { expect, test } from 'vitest'
import { useClipboardAttachments } from './useClipboardAttachments.ts'

test.each([
  ['a screenshot', {}, true],
  ['a picture from a web page', { 'text/html': '<img src="https://example.org/a.png">' }, true],
  [
    'a picture from a web page, with its address',
    {
      'text/plain': 'https://example.org/a.png',
      'text/html': '<img src="https://example.org/a.png">',
    },
    true,
  ],
  ['a file from a file manager', { 'text/plain': '/home/zoe/a.png' }, true],
  ['cells of a spreadsheet', { 'text/plain': 'a\tb', 'text/html': '<table><td>a<td>b</table>' }, false],
])('%s with a picture on the clipboard: pasted as a file, or else as text', (_, texts, isFile) => {
  const pasted: File[] = []
  const { handlePaste } = useClipboardAttachments({ onFiles: files => pasted.push(...files) })
  const event = new Event('paste', { cancelable: true })
  const clipboardData = {
    files: [new File(['x'], 'image.png')],
    types: [...Object.keys(texts), 'Files'],
    // Gives an empty string for a missing type, as a browser does.
    getData: (type: string) => (texts as Record<string, string>)[type] ?? '',
  }
  handlePaste(Object.assign(event, { clipboardData }) as unknown as ClipboardEvent)
  // Both must agree: a paste that isn't taken has to keep its default action, or its text would be
  // lost.
  expect([pasted.length > 0, event.defaultPrevented]).toEqual([isFile, isFile])
})
