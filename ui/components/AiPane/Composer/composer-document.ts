import type { ComposerDraft } from '@shared/ai/session-records.ts'
import { type Editor, getText, getTextSerializersFromSchema, type JSONContent } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { Selection, TextSelection } from '@tiptap/pm/state'
import { StepMap } from '@tiptap/pm/transform'
import type { MentionTarget } from '@shared/ai/prompt-records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { focusInPage } from '@/platform/editor-focus.ts'
import { formatMentionText } from '@/model/ai/prompt/mention-text.ts'
import { parsePaneContextPayload } from '@/model/ai/prompt/pane-contexts.ts'
import { mentionTargetOf, plainTextDocument, type PromptNode } from '@/model/ai/prompt/prompt-document.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'

export interface ComposerDocument {
  version: 1
  content: JSONContent
  /** Id of the agent's request that the text answers. */
  answers?: string
}
export const composerDocument = ({ state }: Pick<Editor, 'state'>, answers?: string): ComposerDocument => ({
  version: 1,
  content: state.doc.toJSON() as JSONContent,
  ...(answers && { answers }),
})
export const composerText = ({ state }: Pick<Editor, 'state'>): string =>
  getText(state.doc, {
    blockSeparator: '\n',
    textSerializers: getTextSerializersFromSchema(state.schema),
  })

export function focusComposer(editor: Editor | undefined): boolean {
  if (editor) focusInPage(editor)
  return editor !== undefined
}

/** Inserts text behind a space, so that a trigger character such as `@` opens its list of suggestions. */
export function insertComposerText(editor: Editor, text: string): void {
  const { $from } = editor.state.selection
  const before = $from.parent.textBetween(0, $from.parentOffset, undefined, ' ').slice(-1)
  const inserted = before && !/\s/.test(before) ? ` ${text}` : text
  editor.chain().focus().insertContent({ type: 'text', text: inserted }).run()
}

export function takeWordBack(editor: Editor): void {
  const { empty, from, $from } = editor.state.selection
  const before = $from.parent.textBetween(0, $from.parentOffset, undefined, leaf =>
    leaf.type.name === 'hardBreak' ? '\n' : '\ufffc',
  )
  const word = /\S*\s*$/.exec(before)![0]
  // Make the deletion an undo step of its own.
  editor.view.dispatch(closeHistory(editor.state.tr))
  if (!empty || !word) editor.commands.keyboardShortcut('Backspace')
  else
    editor
      .chain()
      .deleteRange({ from: from - word.length, to: from })
      .scrollIntoView()
      .run()
}

/**
 * Replaces the content without an update event, as the person didn't type it. Doesn't take the focus: a draft may be restored
 * while the person writes elsewhere. The change is an undo step of its own.
 */
export function applyComposerContent(editor: Editor, content: JSONContent | PromptNode): void {
  editor
    .chain()
    .setContent(content as JSONContent, { emitUpdate: false })
    .command(({ tr }) => {
      tr.setSelection(Selection.atEnd(tr.doc))
      if (editor.isFocused) tr.scrollIntoView()
      closeHistory(tr)
      return true
    })
    .run()
  editor.view.dispatch(closeHistory(editor.state.tr))
}

/** The range of `before` that was replaced, and the end of the new text in `after`. Null if nothing changed. */
function changeOf(before: Node, after: Node): { from: number; to: number; end: number } | null {
  const from = before.content.findDiffStart(after.content)
  const ends = before.content.findDiffEnd(after.content)
  if (from === null || !ends) return null
  // If a letter was repeated ("a" became "aa"), the searches from both ends overlap. Count the overlap once.
  const twice = Math.max(0, from - Math.min(ends.a, ends.b))
  return { from, to: ends.a + twice, end: ends.b + twice }
}
/** Merges a change that was made in another prompt of the thread with what was typed here since. The caret stays in its word. */
export function applyOtherChange(
  editor: Editor,
  before: PromptNode,
  after: PromptNode,
  isWrittenIn: boolean,
): void {
  const [known, other] = [editor.schema.nodeFromJSON(before), editor.schema.nodeFromJSON(after)]
  const { doc, selection, tr } = editor.state
  const [own, theirs] = [changeOf(known, doc), changeOf(known, other)]
  if (!theirs) return
  const map = own ? new StepMap([own.from, own.to - own.from, own.end - own.from]) : StepMap.empty
  const from = map.map(theirs.from, 1)
  tr.replace(from, Math.max(from, map.map(theirs.to, -1)), other.slice(theirs.from, theirs.end))
  if (!own && !tr.doc.eq(other)) return applyComposerContent(editor, after)
  // If text is inserted at the caret, the caret stays before it while the person is typing here, and moves behind it otherwise.
  const side = isWrittenIn ? -1 : 1
  const [anchor, head] = [selection.anchor, selection.head].map(at => tr.mapping.map(at, side))
  const isAtEnd = !isWrittenIn && selection.eq(Selection.atEnd(doc))
  tr.setSelection(
    // A caret at the end of the text stays at the end, even if the inserted text is a new paragraph.
    isAtEnd ? Selection.atEnd(tr.doc) : TextSelection.between(tr.doc.resolve(anchor!), tr.doc.resolve(head!)),
  )
  editor.view.dispatch(tr.setMeta('preventUpdate', true))
}

/** Clears the undo history. Otherwise Ctrl+Z would bring back a sent prompt, or remove a restored draft. */
export function forgetEdits(editor: Editor): void {
  const before = editor.state.plugins
  editor.unregisterPlugin('history')
  const left = editor.state.plugins
  for (const plugin of before) if (!left.includes(plugin)) editor.registerPlugin(plugin)
}

const MAX_DEPTH = 50
function isValidComposerNode(value: unknown, { schema }: Editor, depth = 0): value is PromptNode {
  if (!isPlainRecord(value) || depth > MAX_DEPTH) return false
  const { type, text, marks = [], content = [] } = value as PromptNode
  if (!type || !schema.nodes[type] || (type === 'text' && !text)) return false
  if (!Array.isArray(marks) || !marks.every(mark => schema.marks[mark.type])) return false
  return (
    Array.isArray(content) &&
    content.every(child => isValidComposerNode(child, { schema } as Editor, depth + 1))
  )
}

async function validateMentionTarget(target: MentionTarget, cwd: string): Promise<boolean> {
  if (target === 'orvo') return true
  try {
    if ('thread' in target) {
      const { id } = await invokeBackend('describe_ai_thread_for_context', { threadId: target.thread })
      return id === target.thread
    }
    if ('agentId' in target) {
      const { agents } = await invokeBackend('list_agent_definitions')
      return agents.some(({ id }) => id === target.agentId)
    }
    const { file } = target
    if (!cwd || file.startsWith('/') || file.split(/[/\\]/).includes('..')) return false
    const found = await invokeBackend('search_project_files', { cwd, query: file, limit: 100 })
    return found.some(({ path }) => path === file)
  } catch {
    return false
  }
}
const labelOf = ({ attrs }: PromptNode) => (typeof attrs?.label === 'string' ? attrs.label : '')
const isCompleteContext = (snapshot: unknown): boolean => {
  const { detail, label, originalCharCount, truncated } = parsePaneContextPayload(snapshot) ?? {}
  const areTexts = typeof label === 'string' && typeof detail === 'string'
  return areTexts && Number.isFinite(originalCharCount) && typeof truncated === 'boolean'
}

/** The document of a saved draft. If the editor can't load it, a document with the draft's plain text. */
export function savedComposerDocument(
  editor: Editor,
  { document, text }: Pick<ComposerDraft, 'document' | 'text'>,
): PromptNode {
  const { version, content } = (document ?? {}) as Partial<ComposerDocument>
  try {
    if (version === 1 && isValidComposerNode(content, editor) && content.type === 'doc') {
      editor.schema.nodeFromJSON(content).check()
      return content
    }
  } catch {}
  return plainTextDocument(text)
}

/** Like `savedComposerDocument`, but turns mentions of deleted things into text. Never rejects. */
export async function restoreComposerDocument(
  editor: Editor,
  draft: Pick<ComposerDraft, 'document' | 'text'>,
  cwd: string,
): Promise<PromptNode> {
  const checks = new Map<string, Promise<boolean>>()
  async function resolveRestoredNode(node: PromptNode): Promise<PromptNode> {
    if (node.type === 'aiPaneContext')
      return isCompleteContext(node.attrs?.snapshot)
        ? node
        : { type: 'text', text: labelOf(node) || 'Context' }
    if (node.type === 'mention') {
      const target = mentionTargetOf(node)
      if (!target) return { type: 'text', text: labelOf(node) || '@' }
      const key = JSON.stringify(target)
      const check = checks.get(key) ?? validateMentionTarget(target, cwd)
      checks.set(key, check)
      if (await check) return { ...node, attrs: { ...node.attrs, target } }
      return { type: 'text', text: formatMentionText(target, labelOf(node)) }
    }
    return node.content
      ? { ...node, content: await Promise.all(node.content.map(resolveRestoredNode)) }
      : node
  }
  try {
    const resolved = await resolveRestoredNode(savedComposerDocument(editor, draft))
    editor.schema.nodeFromJSON(resolved).check()
    return resolved
  } catch {
    return plainTextDocument(draft.text)
  }
}
