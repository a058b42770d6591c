import type { Editor, JSONContent } from '@tiptap/core'

export function textToEditorDoc(text: string): JSONContent {
  const lines = text.replaceAll('\r\n', '\n').split('\n')
  return {
    type: 'doc',
    content: lines.map(line =>
      line ? { type: 'paragraph', content: [{ type: 'text', text: line }] } : { type: 'paragraph' },
    ),
  }
}
export function editorDocToText(editor: Editor): string {
  return editor.getText({ blockSeparator: '\n' })
}
