import type { ComposerDraft } from '@shared/ai/session-records.ts'
import type { MentionTarget, PaneContext, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import { type AppAiContextSummary, normalizeAppAiContext } from '../../assistant/app-ai-contexts.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { formatMentionText, normalizeMentionTarget } from './mention-text.ts'

export interface PromptNode {
  type?: string
  text?: string
  attrs?: Record<string, unknown>
  content?: PromptNode[]
  marks?: { type: string }[]
}
export interface PromptParts {
  /** The text shown in the transcript, with the labels of contexts and mentions. */
  text: string
  /** The text sent to the agent. File mentions stay in it; contexts and other mentions are sent separately. */
  instructionText: string
  displaySegments: PromptDisplaySegment[]
  contexts: PaneContext[]
  /** Contexts of the application itself, for the built-in assistant. */
  appContexts: AppAiContextSummary[]
}
type ResolveContext = (contextId: string) => PaneContext | null | undefined

function contextOf({ attrs = {} }: PromptNode, resolve: ResolveContext): PaneContext | null {
  const { contextId, snapshot } = attrs
  if (typeof contextId !== 'string' || !contextId) return null
  return resolve(contextId) ?? (isPlainRecord(snapshot) ? (snapshot as unknown as PaneContext) : null)
}
export function mentionTargetOf({ attrs = {} }: PromptNode): MentionTarget | null {
  const file = attrs.id ?? attrs.label
  return normalizeMentionTarget(attrs.target) ?? (typeof file === 'string' && file ? { file } : null)
}

/**
 * Splits a document into the parts that are sent; null when it is plain text. White space is kept because code may depend on it;
 * only the double space where a context or mention is left out becomes one.
 */
export function serializePromptDoc(
  document: unknown,
  resolve: ResolveContext,
  resolveApp: (contextId: string) => AppAiContextSummary | null = () => null,
): PromptParts | null {
  const appContexts = new Map<string, AppAiContextSummary>()
  const contexts = new Map<string, PaneContext>()
  const segments: PromptDisplaySegment[] = []
  let [visible, instruction, isRich] = ['', '', false]
  let wasLeftOut = false

  function write(text: string): void {
    const previous = segments.at(-1)
    if (previous?.kind === 'text' && text !== '\n' && previous.text !== '\n') previous.text += text
    else segments.push({ kind: 'text', text })
    visible += text
    const isGapDouble = wasLeftOut && /(^|\s)$/.test(instruction) && text.startsWith(' ')
    instruction += isGapDouble ? text.slice(1) : text
    wasLeftOut = false
  }
  function walk(node: PromptNode): void {
    switch (node.type) {
      case 'aiPaneContext': {
        isRich = true
        const context = contextOf(node, resolve)
        if (!context) return
        const { id: contextId, label, detail, origin, locator } = context
        contexts.set(contextId, contexts.get(contextId) ?? context)
        segments.push({
          kind: 'paneContext',
          contextId,
          label,
          contextKind: locator.kind,
          detail,
          origin,
          locator,
        })
        visible += label
        wasLeftOut = true
        return
      }
      case 'appAiContext': {
        const { contextId } = node.attrs ?? {}
        if (typeof contextId !== 'string' || !contextId) return
        const summary = resolveApp(contextId) ?? normalizeAppAiContext(contextId, node.attrs!)
        if (!summary) return
        isRich = true
        appContexts.set(contextId, appContexts.get(contextId) ?? summary)
        segments.push({ kind: 'appContext', contextId, label: summary.label })
        visible += summary.label
        wasLeftOut = true
        return
      }
      case 'mention': {
        const target = mentionTargetOf(node)
        if (!target) return
        isRich = true
        const text = formatMentionText(target, typeof node.attrs?.label === 'string' ? node.attrs.label : '')
        segments.push({ kind: 'mention', target })
        visible += text
        if (typeof target === 'object' && 'file' in target) instruction += text
        else wasLeftOut = true
        return
      }
      case 'text':
        write(node.text ?? '')
        return
      case 'hardBreak':
        write('\n')
        return
      case 'paragraph':
      case 'heading':
        if (segments.length) write('\n')
        break
      default:
    }
    node.content?.forEach(walk)
  }
  if (isPlainRecord(document)) walk(document as PromptNode)
  if (!isRich) return null
  const instructionText = instruction.trim()
  return {
    text: visible.trim() || instructionText,
    instructionText,
    displaySegments: segments,
    contexts: [...contexts.values()],
    appContexts: [...appContexts.values()],
  }
}

/** Every paragraph slows down each key press in the editor, so a long text gets paragraphs of several lines. */
const MAX_PARAGRAPHS = 100
const LINES = 25

export function plainTextDocument(text: string): PromptNode {
  const lines = text.split(/\r?\n/)
  const size = lines.length > MAX_PARAGRAPHS ? LINES : 1
  const content: PromptNode[] = []
  for (let from = 0; from < lines.length; from += size) {
    const nodes = lines
      .slice(from, from + size)
      .flatMap((line, index) => [
        ...(index ? [{ type: 'hardBreak' }] : []),
        ...(line ? [{ type: 'text', text: line }] : []),
      ])
    content.push({ type: 'paragraph', ...(nodes.length && { content: nodes }) })
  }
  return { type: 'doc', content }
}

const isWritten = ({ type, text }: PromptNode) => (type === 'text' ? !!text?.trim() : type !== 'hardBreak')
const hasWords = ({ content = [] }: PromptNode) => content.some(line => line.content?.some(isWritten))
/** Whether two texts belong on one line. A space where they meet means that the second continues the first one's sentence. */
const isOneLine = (first = '', second = '') => /[^\S\n]$/.test(first) || /^[^\S\n]/.test(second)
/**
 * Joins two documents one below the other, without empty paragraphs between them. If a sentence continues, or `isBehind` says
 * that the second was typed at the end of the first, they share a line.
 */
export function joinDocuments(first: PromptNode, second: PromptNode, isBehind = false): PromptNode {
  if (!hasWords(first)) return hasWords(second) ? second : first
  const [before, after] = [first.content ?? [], second.content ?? []]
  const [line, next] = [before.at(-1), after.at(0)]
  const [end, start] = [line?.content ?? [], next?.content ?? []]
  const areLines = line?.type === 'paragraph' && next?.type === 'paragraph'
  if (areLines && (isBehind || isOneLine(end.at(-1)?.text, start.at(0)?.text)))
    return {
      ...first,
      content: [...before.slice(0, -1), { ...line, content: [...end, ...start] }, ...after.slice(1)],
    }
  return hasWords(second) ? { ...first, content: [...before, ...after] } : first
}
/** The part of `joined` below the first document; null when there is none or the first was edited. */
export function documentAfter(joined: PromptNode, { content: first = [] }: PromptNode): PromptNode | null {
  const { content = [] } = joined
  const isThere = JSON.stringify(content.slice(0, first.length)) === JSON.stringify(first)
  const after = { ...joined, content: content.slice(first.length) }
  return isThere && hasWords(after) ? after : null
}

type Draft = Pick<ComposerDraft, 'document' | 'text'>
function documentOf({ document, text }: Draft): PromptNode {
  const { version, content } = (document ?? {}) as { version?: unknown; content?: PromptNode }
  return version === 1 && Array.isArray(content?.content) ? content : plainTextDocument(text)
}
/** Joins a kept draft with the text typed meanwhile. If the typed text begins with the kept one, only the typed text remains. */
export const joinDrafts = (kept: Draft, typed: Draft, isBehind = false): Draft =>
  kept.text.trim() && typed.text.startsWith(kept.text.trimEnd())
    ? { text: typed.text, document: typed.document }
    : {
        text:
          kept.text.trim() && (isBehind || isOneLine(kept.text, typed.text))
            ? kept.text + typed.text
            : [kept.text, typed.text].filter(text => text.trim()).join('\n'),
        document: { version: 1, content: joinDocuments(documentOf(kept), documentOf(typed), isBehind) },
      }
