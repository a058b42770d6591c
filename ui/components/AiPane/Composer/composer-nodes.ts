/*
 * Defines the inline chips of the prompt editor: mentions and two kinds of context. A mention
 * carries its target in its HTML and is read back from there. A context writes only its id and
 * label, and its attributes come back from a map in this module that `rememberCopiedContexts`
 * fills on copying. That call must therefore come before any paste that should restore a context.
 */
import { type Editor, mergeAttributes, Node } from '@tiptap/core'
import type { Slice, TagParseRule } from '@tiptap/pm/model'
import { VueNodeViewRenderer } from '@tiptap/vue-3'
import type { PaneContext } from '@shared/ai/prompt-records.ts'
import { parsePaneContextPayload } from '@/model/ai/prompt/pane-contexts.ts'
import { formatMentionText, normalizeMentionTarget } from '@/model/ai/prompt/mention-text.ts'
import { mentionTargetOf } from '@/model/ai/prompt/prompt-document.ts'
import ComposerMentionView from './ComposerMentionView.vue'
import AppAiPromptContextPill from '@/components/AppAiPrompt/AppAiPromptContextPill.vue'
import AiPaneContextPill from './AiPaneContextPill.vue'

interface Attributes {
  [name: string]: unknown
}
/**
 * Serves both the HTML and the plain text of a mention, so the two agree. Without a usable target
 * only "@" is left.
 */
const mentionText = (attrs: Attributes) => {
  const target = mentionTargetOf({ attrs })
  return target ? formatMentionText(target, typeof attrs.label === 'string' ? attrs.label : '') : '@'
}
/**
 * A missing attribute is parsed as the JSON text `null`, and malformed JSON gives null, so odd
 * pasted HTML doesn't interrupt parsing.
 */
function readTarget(element: HTMLElement): unknown {
  try {
    return normalizeMentionTarget(JSON.parse(element.dataset.target ?? 'null'))
  } catch {
    return null
  }
}

/** Deletes the mention or pill before the caret with one Backspace. */
function deleteNodeBefore(editor: Editor, name: string): boolean {
  const { empty, $from } = editor.state.selection
  const before = $from.nodeBefore
  // Returning false passes Backspace on to the next handler, as with a selected range or an
  // ordinary letter before the caret.
  if (!empty || before?.type.name !== name) return false
  return editor.commands.deleteRange({ from: $from.pos - before.nodeSize, to: $from.pos })
}

export const mentionNode = Node.create({
  name: 'mention',
  group: 'inline',
  inline: true,
  atom: true,
  selectable: false,
  addAttributes: () => ({
    target: {
      default: null,
      parseHTML: readTarget,
      renderHTML: ({ target }) => ({ 'data-target': JSON.stringify(target) }),
    },
    label: { default: '' },
    id: { default: null },
    /** The prompt starts a new thread of the mentioned agent instead of going to the current thread. */
    ownThread: { default: false, rendered: false },
  }),
  parseHTML: () => [{ tag: 'span[data-ai-mention]' }, { tag: 'span[data-type="mention"]' }],
  renderHTML: ({ HTMLAttributes, node }) => [
    'span',
    mergeAttributes({ 'data-ai-mention': '' }, HTMLAttributes),
    mentionText(node.attrs),
  ],
  renderText: ({ node }) => mentionText(node.attrs),
  addNodeView: () => VueNodeViewRenderer(ComposerMentionView),
  addKeyboardShortcuts() {
    return { Backspace: () => deleteNodeBefore(this.editor, this.name) }
  },
})

/**
 * Keyed by `contextId` and shared by both context nodes. Entries stay until the page is reloaded;
 * copying the same id again replaces its attributes.
 */
const copiedContexts = new Map<string, Attributes>()
/**
 * Remembers the copied contexts in this page. The clipboard gets only their ids, as a context's text would be visible wherever it
 * is pasted.
 */
export function rememberCopiedContexts(slice: Slice): void {
  // The callback returns nothing, so the walk also goes down into paragraphs, where the inline
  // chips are.
  slice.content.descendants(({ attrs, type }) => {
    if (type.name === 'aiPaneContext' || type.name === 'appAiContext')
      copiedContexts.set(String(attrs.contextId), attrs)
  })
}
const parseCopied = (attribute: string): TagParseRule[] => [
  {
    tag: `span[${attribute}]`,
    // `false` rejects the rule, so a span with an unknown id, such as one copied before a reload,
    // becomes plain text with its label.
    getAttrs: element => copiedContexts.get(element.getAttribute(attribute)!) ?? false,
  },
]

/** Finds the copied contexts whose ids are in the pasted HTML. */
export function findCopiedContexts(html: string): PaneContext[] {
  // Matches only pane contexts, not `data-app-ai-context`. Unknown ids and snapshots that can't be
  // parsed are dropped; an id that occurs twice gives its context twice.
  const ids = [...html.matchAll(/ data-pane-context="([^"]+)"/g)].map(([, id]) => id!)
  return ids.flatMap(id => parsePaneContextPayload(copiedContexts.get(id)?.snapshot) ?? [])
}

export const paneContextNode = Node.create({
  name: 'aiPaneContext',
  group: 'inline',
  inline: true,
  atom: true,
  selectable: false,
  addAttributes: () => ({
    contextId: { default: '' },
    contextKind: { default: '' },
    label: { default: '' },
    detail: { default: '' },
    snapshot: { default: null, rendered: false },
  }),
  parseHTML: () => parseCopied('data-pane-context'),
  // Leaves out `HTMLAttributes` on purpose: merging them in, as the mention does, would put
  // `detail` into the copied HTML.
  renderHTML: ({ node }) => [
    'span',
    { 'data-pane-context': node.attrs.contextId as string, class: 'pane-context-pill' },
    node.attrs.label as string,
  ],
  // `composerText` gets the chip's text from here, so a context counts as its label there.
  renderText: ({ node }) => node.attrs.label as string,
  addNodeView: () => VueNodeViewRenderer(AiPaneContextPill),
  addKeyboardShortcuts() {
    return { Backspace: () => deleteNodeBefore(this.editor, this.name) }
  },
})

export const appAiContextNode = Node.create({
  name: 'appAiContext',
  group: 'inline',
  inline: true,
  atom: true,
  selectable: false,
  // Declares the fields of all kinds of context. The editor drops undeclared fields when an earlier prompt is recalled.
  addAttributes: () => ({
    contextId: { default: '' },
    kind: { default: 'automationModify' },
    label: { default: '' },
    automationId: { default: '' },
    projectId: { default: '' },
    taskId: { default: '' },
    title: { default: '' },
    selectedScope: { default: 'allProjects' },
    selectedProjectId: { default: null },
    variableCount: { default: 0 },
    paths: { default: [], rendered: false },
    tab: { default: null },
  }),
  parseHTML: () => parseCopied('data-app-ai-context'),
  // As with the pane context, fields such as `taskId` and `projectId` stay out of the HTML and are
  // restored by id.
  renderHTML: ({ node }) => [
    'span',
    { 'data-app-ai-context': node.attrs.contextId as string, class: 'app-ai-context-pill' },
    node.attrs.label as string,
  ],
  renderText: ({ node }) => node.attrs.label as string,
  addNodeView: () => VueNodeViewRenderer(AppAiPromptContextPill),
  addKeyboardShortcuts() {
    return { Backspace: () => deleteNodeBefore(this.editor, this.name) }
  },
})
