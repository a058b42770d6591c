import type { CompareReply, CompareRequest } from './compare-worker.ts'
import type { ComparedLines, FileTexts } from './compared-lines.ts'
import { DiffLineTable } from './diff/diff-line-table.ts'

/** Texts of up to this length are compared within milliseconds, so they need no worker. */
const LARGE = 150_000

const tables = new WeakMap<FileTexts, DiffLineTable>()
const waiting = new Map<number, (lines: ComparedLines | null) => void>()
let worker: Worker | null | undefined
let lastId = 0

function startWorker(): Worker | null {
  if (worker !== undefined) return worker
  try {
    const started = new Worker(new URL('./compare-worker.ts', import.meta.url), { type: 'module' })
    started.addEventListener('message', (event: MessageEvent<CompareReply>) => {
      waiting.get(event.data.id)?.(event.data.lines)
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

export const isLargeDiff = ({ oldText, newText }: FileTexts): boolean =>
  (oldText?.length ?? 0) + (newText?.length ?? 0) > LARGE

/** Compares long texts in a worker beforehand, so that drawing the diff doesn't block the page. */
export async function prepareDiffLines(texts: FileTexts): Promise<void> {
  if (!isLargeDiff(texts) || tables.has(texts)) return
  const running = startWorker()
  if (!running) return
  const id = ++lastId
  const lines = await new Promise<ComparedLines | null>(resolve => {
    waiting.set(id, resolve)
    const { oldText, newText } = texts
    const request: CompareRequest = { id, texts: { oldText, newText } }
    running.postMessage(request)
  })
  if (lines) tables.set(texts, new DiffLineTable(texts, lines))
}
/** Reuses the comparison of `texts` for a file that has the same texts. */
export function shareDiffLines(texts: FileTexts, file: FileTexts): void {
  const lines = tables.get(texts)
  if (lines) tables.set(file, lines)
}

export function diffLinesOf(file: FileTexts): DiffLineTable {
  let table = tables.get(file)
  if (!table) tables.set(file, (table = new DiffLineTable(file)))
  return table
}
