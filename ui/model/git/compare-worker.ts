import { type ComparedLines, compareLines, type FileTexts } from './compared-lines.ts'

export interface CompareRequest {
  id: number
  texts: FileTexts
}
export interface CompareReply {
  id: number
  lines: ComparedLines
}

// The page imports only types from this module, so the listener runs in the worker alone.
addEventListener('message', (event: MessageEvent<CompareRequest>) => {
  const { id, texts } = event.data
  const reply: CompareReply = { id, lines: compareLines(texts) }
  postMessage(reply, { transfer: Object.values(reply.lines).map(({ buffer }) => buffer as ArrayBuffer) })
})
