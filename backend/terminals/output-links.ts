import type { TerminalLink } from '@shared/contract/terminals.ts'
import { hasValidUrlOrigin, trimLinkEnd, webLinkPattern } from '@shared/terminals/web-links.ts'
import type { OutputRing } from './output-ring.ts'
import { takeLastRun } from './script-runs.ts'
import { ESCAPES } from './search-output.ts'

const SEARCHED = 32 * 1024
const MAX_LINKS = 10
const CLEARED = '\x1b[3J'
/**
 * Longest address that is listed. Longer ones are hardly meant for people, and all links are sent with every change of the
 * terminal's state.
 */
const MAX_LENGTH = 2000

/** Finds web addresses at the end of a terminal's output, the newest first. Searches only when they are requested. */
export class OutputLinks {
  private ring: OutputRing | null = null
  private endOffset = 0
  private found: TerminalLink[] = []
  /** Links in output that was cleared while its program was running. If it is a server, it can still be reached there. */
  private kept: TerminalLink[] = []

  keep(ring: OutputRing): void {
    this.kept = this.of(ring)
  }
  forget(): void {
    this.kept = []
  }
  /** Sets the links that were found before the backend was restarted. */
  restore(ring: OutputRing, found: TerminalLink[] | undefined): void {
    if (!found) return
    this.ring = ring
    this.endOffset = ring.endOffset
    this.found = found
  }
  of(ring: OutputRing): TerminalLink[] {
    if (ring === this.ring && ring.endOffset === this.endOffset) return this.found
    this.ring = ring
    this.endOffset = ring.endOffset
    const end = takeLastRun(ring.tail(SEARCHED))
    const found = end.includes('://') ? findWebLinks(end.toString('utf8')) : []
    const others = this.kept.filter(({ text }) => found.every(link => link.text !== text))
    return (this.found = [...found, ...others].slice(0, MAX_LINKS))
  }
}

function findWebLinks(output: string): TerminalLink[] {
  const links = new Set<string>()
  // Text before the last clearing isn't visible any more. Escape sequences are removed, because servers print parts of their
  // address in bold.
  const held = output.slice(output.lastIndexOf(CLEARED) + 1).replace(ESCAPES, '')
  for (const match of (held.match(webLinkPattern) ?? []).toReversed()) {
    const url = trimLinkEnd(match)
    if (url.length <= MAX_LENGTH && !links.has(url) && hasValidUrlOrigin(url)) links.add(url)
    if (links.size === MAX_LINKS) break
  }
  return [...links].map(url => ({ kind: 'url', text: url, url }))
}
