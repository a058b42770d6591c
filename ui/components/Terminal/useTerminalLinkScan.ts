import type { TerminalLink } from '@shared/contract/terminals.ts'
import type { Terminal } from '@xterm/xterm'
import { onScopeDispose, type ShallowRef, watch } from 'vue'
import { terminalLinkKey } from '@/model/terminals/terminal-links.ts'
import { collectBufferLinks, collectTextLinks } from './Emulator/terminal-buffer.ts'

const QUIET_MS = 400
const MAX_KEPT = 30
const MAX_SEARCHED = 20

export interface PrintedText {
  cwd: string
  read: () => Promise<string>
}

interface LinksOptions {
  terminal: ShallowRef<Terminal | null>
  cwd: () => string
  visible: () => boolean
  /** Output of the commands above the widget, the oldest first. */
  above: () => readonly PrintedText[]
  /** Links found by the backend, which may keep more output than the terminal widget. */
  detected: () => TerminalLink[]
  onLinks: (links: TerminalLink[]) => void
}

/** Collects links from the end of the output. Searches only when the output pauses, so that a flood costs nothing. */
export function useTerminalLinkScan({ terminal, cwd, visible, above, detected, onLinks }: LinksOptions): {
  findAll: () => Promise<TerminalLink[]>
  scan: () => void
  reset: () => void
} {
  let kept: TerminalLink[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  let running = 0

  const keysOf = (links: TerminalLink[]) => links.map(terminalLinkKey).join('\n')
  function publish(next: TerminalLink[]): void {
    const isNew = keysOf(next) !== keysOf(kept)
    kept = next
    if (isNew) onLinks(next)
  }
  async function find(isWhole: boolean): Promise<TerminalLink[]> {
    const widget = terminal.value
    if (!widget) return []
    const own = ++running
    const { type, length } = widget.buffer.active
    const firstRow = isWhole ? 0 : Math.max(0, length - widget.rows)
    const searched = isWhole ? above().slice(-MAX_SEARCHED).toReversed() : []
    const lists = await Promise.all([
      collectBufferLinks(widget, cwd(), firstRow),
      ...searched.map(async printed => collectTextLinks(await printed.read(), printed.cwd || cwd())),
    ])
    const found = lists.flat()
    if (own !== running) return found
    // After a search of the whole output, links of removed lines are dropped. A full-screen program only covers the earlier
    // output.
    const isAll = firstRow === 0 && type === 'normal'
    const links = new Map([...found, ...(isAll ? [] : kept)].map(link => [terminalLinkKey(link), link]))
    publish(links.size ? [...links.values()].slice(0, isWhole ? undefined : MAX_KEPT) : detected())
    return kept
  }
  function scan(): void {
    clearTimeout(timer)
    if (visible()) timer = setTimeout(() => void find(false), QUIET_MS)
  }
  watch([visible, cwd], scan)
  function reset(): void {
    running++
    clearTimeout(timer)
    publish([])
  }
  onScopeDispose(() => {
    running++
    clearTimeout(timer)
  })
  return { findAll: () => find(true), scan, reset }
}
