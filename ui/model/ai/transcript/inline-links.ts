/*
 * Turns URLs, file paths and task references in rendered HTML into anchors, changing the given
 * element in place. It goes over ordinary text first, then code elements, then the remaining text
 * for task references. Text already inside a link is passed over, so the function can run again on
 * the same element. File paths go through one shared decision that also collects the paths still
 * to be looked up, and a later call with new answers from `exists` can link what this one left as
 * text.
 */
import { type FileReference, parseFileReference } from '../../terminals/terminal-links.ts'
import { segmentLinkedText } from '../../terminals/linked-text.ts'
import { decideFileLink, type FileLinkDecision } from './file-link-decision.ts'
import type { PathExists } from './reply-paths.ts'
import { splitTaskReferences } from './task-references.ts'

export interface TaskRefContext {
  projectId: string
  allowBare?: boolean
  resolve: (number: number) => { number: number } | null
}

const SKIPPED = new Set(['A', 'CODE', 'PRE', 'SCRIPT', 'STYLE'])
const BLOCKS = 'p, li, td, th, h1, h2, h3, h4, h5, h6, blockquote, dd, dt, figcaption, div, body'

/**
 * Gathers the nodes before any is replaced, because replacing the walker's current node would take
 * it out of the tree and end the walk.
 */
function linkableTextNodes(root: Element): Text[] {
  const walker = root.ownerDocument.createTreeWalker(
    root,
    NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT,
    node => {
      if (node.nodeType === Node.TEXT_NODE)
        return node.nodeValue ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP
      // Rejecting leaves out the whole subtree, while skipping passes over the element but still
      // visits its children.
      return SKIPPED.has(node.nodeName) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP
    },
  )
  const nodes: Text[] = []
  while (walker.nextNode()) nodes.push(walker.currentNode as Text)
  return nodes
}

function createFileLinkAnchor(
  document: Document,
  { column, line, path }: FileReference,
  text: string,
  className = 'ai-inline-link',
): HTMLAnchorElement {
  const anchor = document.createElement('a')
  anchor.className = className
  anchor.href = '#'
  anchor.setAttribute('data-file-link', '')
  anchor.setAttribute('data-path', path)
  if (line !== null) anchor.setAttribute('data-line', String(line))
  if (column !== null) anchor.setAttribute('data-column', String(column))
  anchor.textContent = text
  return anchor
}
function createAddressAnchor(document: Document, url: string, text: string): HTMLAnchorElement {
  const anchor = document.createElement('a')
  anchor.className = 'ai-inline-link'
  anchor.href = url
  anchor.target = '_blank'
  anchor.rel = 'noopener noreferrer'
  anchor.setAttribute('data-external-link', '')
  anchor.textContent = text
  return anchor
}

/** Whether a path continues in the neighbouring text node, such as in `src/**a**.ts`. A link to one half would lead nowhere. */
function isCutOff(node: Text, neighbour: Text | undefined, edge: 'before' | 'after'): boolean {
  // Text in different blocks, such as two list items, is shown apart even if the nodes follow each
  // other directly.
  if (!neighbour || neighbour.parentElement?.closest(BLOCKS) !== node.parentElement?.closest(BLOCKS))
    return false
  const sign = edge === 'before' ? neighbour.data.at(-1) : neighbour.data[0]
  return sign !== undefined && /\S/.test(sign)
}

/**
 * Adds links for URLs, file paths and task references to a rendered answer. Returns the paths whose existence the caller should
 * look up before calling again.
 */
export function linkifyRenderedMarkdown(
  root: Element,
  roots: readonly string[],
  exists: PathExists,
  taskRefs?: TaskRefContext | null,
): string[] {
  const { ownerDocument: document } = root
  const checks = new Set<string>()
  // A link can need a lookup too: with several roots, it may be made at once while its path is
  // still returned for checking.
  const decide = (reference: FileReference | null): FileLinkDecision => {
    const decision = reference ? decideFileLink(reference, roots, exists) : { kind: 'reject' as const }
    if (decision.kind !== 'reject' && decision.check) checks.add(decision.check)
    return decision
  }
  const codeAnchor = (reference: FileReference, path: string, text: string) =>
    createFileLinkAnchor(document, { ...reference, path }, text, 'ai-inline-link ai-inline-link--code')

  const nodes = linkableTextNodes(root)
  const [cwd = null] = roots
  for (const [index, node] of nodes.entries()) {
    // The offsets below are sums of segment lengths, so the segments must cover the node's text in
    // order and without gaps.
    const segments = segmentLinkedText(node.data, cwd, { allowLinelessRelative: true })
    let offset = 0
    const pieces = segments.map((segment): string | HTMLAnchorElement => {
      const text = segment.kind === 'text' ? segment.value : segment.text
      const start = offset
      offset += text.length
      if (segment.kind === 'text') return text
      if (segment.link.kind === 'url') return createAddressAnchor(document, segment.link.url, text)
      // `/b>` in a tag that is shown as text isn't a path.
      if (node.data[start - 1] === '<') return text
      const isCut =
        (start === 0 && isCutOff(node, nodes[index - 1], 'before')) ||
        (offset === node.data.length && isCutOff(node, nodes[index + 1], 'after'))
      // A cut path becomes null, which is rejected without asking for a lookup.
      const reference = isCut ? null : (parseFileReference(text) ?? segment.link)
      const decision = decide(reference)
      return decision.kind === 'link'
        ? createFileLinkAnchor(document, { ...reference!, path: decision.path }, text)
        : text
    })
    if (pieces.some(piece => typeof piece !== 'string')) node.replaceWith(...pieces)
  }

  for (const code of root.querySelectorAll('code')) {
    const text = code.textContent
    if (!code.closest('pre')) {
      // Already contains a link, for example from an earlier call.
      if (code.querySelector('a')) continue
      const reference = parseFileReference(text)
      const decision = decide(reference)
      if (decision.kind !== 'link') continue
      code.replaceChildren(codeAnchor(reference!, decision.path, text))
      code.classList.add('ai-inline-code--linked')
    } else if (code.parentElement?.nodeName === 'PRE' && !code.children.length && text) {
      // In a block, a line becomes a link only if it can be read as a file reference as a whole,
      // apart from the spaces around it. The newline that splitting removed is put back before
      // each line but the first.
      const pieces = text.split('\n').flatMap((line, index): (string | HTMLAnchorElement)[] => {
        const before = index ? ['\n'] : []
        const trimmed = line.trim()
        const reference = trimmed ? parseFileReference(trimmed) : null
        const decision = decide(reference)
        if (decision.kind !== 'link') return [...before, line]
        // Keeps the spaces around the path: a line of two spaces, `src/a.ts` and one space gives
        // the two as `start` and the one as `end`.
        const [start, end] = line.split(trimmed, 2)
        return [...before, start!, codeAnchor(reference!, decision.path, trimmed), end!]
      })
      if (pieces.some(piece => typeof piece !== 'string')) code.replaceChildren(...pieces)
    }
  }

  // Reads the text nodes anew, since the first pass may have replaced some, and so leaves out the
  // text of links made above.
  if (taskRefs)
    for (const node of linkableTextNodes(root)) {
      const segments = splitTaskReferences(node.data, taskRefs.resolve, taskRefs)
      if (!segments.some(({ kind }) => kind === 'task')) continue
      const pieces = segments.map(segment => {
        if (segment.kind === 'text') return segment.value
        const anchor = document.createElement('a')
        anchor.className = 'ai-inline-link'
        anchor.href = '#'
        anchor.setAttribute('data-task-ref', `${taskRefs.projectId}:${segment.task.number}`)
        anchor.textContent = segment.text
        return anchor
      })
      node.replaceWith(...pieces)
    }
  return [...checks]
}
