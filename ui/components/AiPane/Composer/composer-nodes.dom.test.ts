/*
 * Sends each kind of context chip through HTML and back, and expects the same document, including
 * attributes that the HTML doesn't carry.
 */
import { getSchema } from '@tiptap/core'
import Document from '@tiptap/extension-document'
import Paragraph from '@tiptap/extension-paragraph'
import Text from '@tiptap/extension-text'
import { DOMParser, DOMSerializer, Slice } from '@tiptap/pm/model'
import { expect, test } from 'vitest'
import { appAiContextNode, paneContextNode, rememberCopiedContexts } from './composer-nodes.ts'

const schema = getSchema([Document, Paragraph, Text, paneContextNode, appAiContextNode])

test.each([
  ['aiPaneContext', { contextId: 'a', contextKind: 'git', snapshot: '{}' }],
  ['appAiContext', { contextId: 'b', kind: 'task', taskId: 't', paths: ['/a'], tab: 'ai' }],
])('a context (%s) survives cut and paste', (type, attrs) => {
  const chip = schema.node(type, { label: 'Chip', ...attrs })
  const doc = schema.node('doc', null, [schema.node('paragraph', null, [chip])])
  // Must come before parsing, as the parse rules find a chip's attributes by its id among the
  // remembered ones.
  rememberCopiedContexts(new Slice(doc.content, 0, 0))
  const copied = document.createElement('div')
  copied.append(DOMSerializer.fromSchema(schema).serializeFragment(doc.content))
  const pasted = document.createElement('div')
  // Going through a string leaves only markup, so `snapshot` and `paths` can't return from the DOM
  // itself.
  pasted.innerHTML = copied.innerHTML
  expect(DOMParser.fromSchema(schema).parse(pasted).toJSON()).toEqual(doc.toJSON())
})
