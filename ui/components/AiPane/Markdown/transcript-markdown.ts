import { isAbsolutePath } from '@shared/paths.ts'
import { parseAppLink } from '@shared/app-links.ts'
import { decideFileLink } from '@/model/ai/transcript/file-link-decision.ts'
import { linkifyRenderedMarkdown, type TaskRefContext } from '@/model/ai/transcript/inline-links.ts'
import { findContainingRoot } from '@/model/ai/transcript/reply-paths.ts'
import { markPaneOpenLinks } from '@/model/app/pane-open-links.ts'
import {
  buildSafeMarkdown,
  type MarkdownMode,
  replaceForeignPictures,
  rewriteSanitizedMarkdown,
} from '@/model/app/texts/safe-markdown.ts'
import { WeightedLruCache } from '@/model/app/weighted-lru-cache.ts'
import { parseFileReference } from '@/model/terminals/terminal-links.ts'
import { cachedPathExists, checkPathsExist } from '@/store/app/path-exists-cache.ts'
import { hasLongSpans } from './block-pieces.ts'

export interface MarkdownSource {
  text: string
  /** Folders in which the files are searched to which the text links. */
  roots: readonly string[]
  taskRefs: TaskRefContext | null
  /** By default, HTML is shown as text. */
  mode?: MarkdownMode
}
/** A rendered text, with the files and tasks that decide which of its links are valid. */
export interface RenderedMarkdown {
  html: string
  fileDeps: (readonly [path: string, root: string | null])[]
  taskDeps: (readonly [number: number, found: number | null])[]
}

const MAX_VARIANTS = 4
interface Entry {
  /** The rendered text without links. */
  template: HTMLElement
  variants: Map<string, RenderedMarkdown>
}
const markdownHtmlCache = new WeightedLruCache<string, Entry>({
  maxEntries: 500,
  maxWeight: 2_000_000,
  weigh: (_, text) => text.length,
})

/** Attribute for the target of a link to a file, until it is known whether the file exists. */
const FILE_TARGET = 'data-file-target'

/** Keeps the target of a link to a file, as agents write those like links to web pages. Returns false for other links. */
function keepFileTarget(anchor: HTMLAnchorElement): boolean {
  const target = anchor.getAttribute('href') ?? ''
  if (target.startsWith('#')) {
    // A link to a heading has no target in a transcript.
    anchor.replaceWith(...anchor.childNodes)
    return true
  }
  if (!target || parseAppLink(target)) return false
  if (/^(?:[a-z][a-z\d+.-]+:|\/\/)/i.test(target)) return false
  anchor.removeAttribute('href')
  try {
    anchor.setAttribute(FILE_TARGET, decodeURI(target))
  } catch {
    anchor.setAttribute(FILE_TARGET, target)
  }
  return true
}
const RIGHT_TO_LEFT = /[\u0590-\u08ff]/
function makeTemplate({ mode = 'escape', text }: MarkdownSource): HTMLElement | null {
  const root = buildSafeMarkdown(text, mode)
  if (root) {
    rewriteSanitizedMarkdown(root, undefined, undefined, keepFileTarget)
    replaceForeignPictures(root)
  }
  // Without `dir`, the bullets of right-to-left lists would be on the left.
  if (root && RIGHT_TO_LEFT.test(text))
    for (const list of root.querySelectorAll<HTMLElement>('ul, ol')) list.dir = 'auto'
  return root
}

function linkFileTargets(root: Element, roots: readonly string[]): string[] {
  const checks: string[] = []
  for (const anchor of root.querySelectorAll(`a[${FILE_TARGET}]`)) {
    const reference = parseFileReference(anchor.getAttribute(FILE_TARGET)!)
    anchor.removeAttribute(FILE_TARGET)
    const decision = reference
      ? decideFileLink(reference, roots, cachedPathExists)
      : ({ kind: 'reject' } as const)
    if (decision.kind !== 'reject' && decision.check) checks.push(decision.check)
    if (decision.kind !== 'link') {
      anchor.replaceWith(...anchor.childNodes)
      continue
    }
    anchor.className = 'ai-inline-link'
    anchor.setAttribute('href', '#')
    anchor.setAttribute('data-file-link', '')
    anchor.setAttribute('data-path', decision.path)
    if (reference!.line !== null) anchor.setAttribute('data-line', String(reference!.line))
    if (reference!.column !== null) anchor.setAttribute('data-column', String(reference!.column))
  }
  return checks
}

function requestPathChecks(paths: readonly string[], roots: readonly string[]): void {
  if (paths.length) for (const root of roots) void checkPathsExist(root, paths)
}

/** Adds links to files and tasks to `root`. Returns the HTML with the files and tasks on which its links depend. */
function decorate(
  root: HTMLElement,
  { roots, taskRefs }: MarkdownSource,
  animate?: (root: Element) => void,
): RenderedMarkdown {
  const taskDeps = new Map<number, number | null>()
  const watched = taskRefs && {
    ...taskRefs,
    resolve(number: number) {
      const task = taskRefs.resolve(number)
      taskDeps.set(number, task?.number ?? null)
      return task
    },
  }
  const targets = linkFileTargets(root, roots)
  const checks = new Set([...targets, ...linkifyRenderedMarkdown(root, roots, cachedPathExists, watched)])
  requestPathChecks([...checks], roots)
  for (const anchor of root.querySelectorAll('a[data-file-link]')) {
    const path = parseFileReference(anchor.textContent)?.path
    if (path && !isAbsolutePath(path)) checks.add(path)
  }
  markPaneOpenLinks(root)
  animate?.(root)
  return {
    html: root.innerHTML,
    fileDeps: [...checks].map(path => [path, findContainingRoot(path, roots, cachedPathExists)] as const),
    taskDeps: [...taskDeps],
  }
}

/** Whether a rendered text still has the right links. Files may have appeared or disappeared, and tasks as well. */
export function isStillValid(
  { fileDeps, taskDeps }: Pick<RenderedMarkdown, 'fileDeps' | 'taskDeps'>,
  { roots, taskRefs }: Pick<MarkdownSource, 'roots' | 'taskRefs'>,
): boolean {
  return (
    fileDeps.every(([path, root]) => findContainingRoot(path, roots, cachedPathExists) === root) &&
    taskDeps.every(([number, found]) => (taskRefs?.resolve(number)?.number ?? null) === found)
  )
}

const NOTHING: RenderedMarkdown = { html: '', fileDeps: [], taskDeps: [] }

/** Renders a complete text. The parsed text and its links are cached. */
export function renderTranscriptMarkdown(source: MarkdownSource): RenderedMarkdown {
  const { mode = 'escape', roots, taskRefs, text } = source
  const cacheKey = `${mode} ${text}`
  let entry = markdownHtmlCache.get(cacheKey)
  const key = JSON.stringify([roots, taskRefs?.projectId ?? null, taskRefs?.allowBare ?? false])
  const known = entry?.variants.get(key)
  if (known && isStillValid(known, source)) {
    const missing = known.fileDeps.flatMap(([path, root]) => (root === null ? [path] : []))
    requestPathChecks(missing, roots)
    return known
  }
  if (!entry) {
    const template = makeTemplate(source)
    if (!template) return NOTHING
    entry = { template, variants: new Map() }
    markdownHtmlCache.set(cacheKey, entry)
  }
  const rendered = decorate(entry.template.cloneNode(true) as HTMLElement, source)
  entry.variants.delete(key)
  entry.variants.set(key, rendered)
  if (entry.variants.size > MAX_VARIANTS) entry.variants.delete(entry.variants.keys().next().value!)
  return rendered
}

/**
 * Whether the text looks the same when it is rendered in pieces. It doesn't if it has link definitions, which apply to the whole
 * text, or very long emphasis.
 */
export function canStandInPieces(text: string): boolean {
  return !/^[\s>*+-]*\[[^\]\n]+\]:/m.test(text) && !hasLongSpans(text)
}

/** Renders a piece of a streamed text, without caching it. */
export function renderStreamedMarkdown(
  source: MarkdownSource,
  animate?: (root: Element) => void,
): RenderedMarkdown {
  const root = makeTemplate(source)
  return root ? decorate(root, source, animate) : NOTHING
}
