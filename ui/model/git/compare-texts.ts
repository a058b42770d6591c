import { type DiffLine, diffTextLines, splitLines } from '@shared/line-diff.ts'
import type { CompareReply, CompareRequest } from './compare-worker.ts'
import type { DiffFile } from './diff-types.ts'

/** Shorter texts are compared within a few milliseconds. */
const LARGE = 150_000

interface Texts {
  oldText?: string | null
  newText?: string | null
}
const linesByFile = new WeakMap<Texts, readonly DiffLine[]>()
const waiting = new Map<number, (kinds: Uint8Array | null) => void>()
let worker: Worker | null | undefined
let lastId = 0

function startWorker(): Worker | null {
  if (worker !== undefined) return worker
  try {
    const started = new Worker(new URL('./compare-worker.ts', import.meta.url), { type: 'module' })
    started.addEventListener('message', (event: MessageEvent<CompareReply>) => {
      waiting.get(event.data.id)?.(event.data.kinds)
      waiting.delete(event.data.id)
    })
    started.addEventListener('error', () => {
      worker = null
      for (const settle of waiting.values()) settle(null)
      waiting.clear()
    })
    worker = started
  } catch {
    worker = null
  }
  return worker
}

/** Puts the lines together again: sending each as a record would take longer than comparing them. */
function joinLines(oldText: string, newText: string, kinds: Uint8Array): DiffLine[] {
  const [from, to] = [splitLines(oldText), splitLines(newText)]
  let [i, j] = [0, 0]
  return Array.from(kinds, kind => {
    if (kind === 0) return { kind: 'context', text: to[j]!, oldNumber: ++i, newNumber: ++j }
    if (kind === 1) return { kind: 'removed', text: from[i]!, oldNumber: ++i, newNumber: null }
    return { kind: 'added', text: to[j]!, oldNumber: null, newNumber: ++j }
  })
}

export const isLargeDiff = ({ oldText, newText }: Texts): boolean =>
  !!oldText && !!newText && oldText.length + newText.length > LARGE

/** Compares long texts beforehand and elsewhere, so that the page never waits for it. */
export async function prepareDiffLines(texts: Texts): Promise<void> {
  const { oldText, newText } = texts
  if (!oldText || !newText || !isLargeDiff(texts) || linesByFile.has(texts)) return
  const running = startWorker()
  if (!running) return
  const id = ++lastId
  const kinds = await new Promise<Uint8Array | null>(resolve => {
    waiting.set(id, resolve)
    const request: CompareRequest = { id, oldText, newText }
    running.postMessage(request)
  })
  if (kinds) linesByFile.set(texts, joinLines(oldText, newText, kinds))
}
/** Gives a file the lines that its texts were compared to. */
export function shareDiffLines(texts: Texts, file: DiffFile): void {
  const lines = linesByFile.get(texts)
  if (lines) linesByFile.set(file, lines)
}

export function diffLinesOf(file: DiffFile): readonly DiffLine[] {
  let lines = linesByFile.get(file)
  if (!lines) {
    lines = diffTextLines(file.oldText ?? null, file.newText ?? '')
    linesByFile.set(file, lines)
  }
  return lines
}
