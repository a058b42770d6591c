import { diffTextLines } from '@shared/line-diff.ts'

export interface CompareRequest {
  id: number
  oldText: string
  newText: string
}
export interface CompareReply {
  id: number
  /** A letter of `LINE_KINDS` for each line. */
  kinds: Uint8Array
}
export const LINE_KINDS = ['context', 'removed', 'added'] as const

// The page imports the types only.
addEventListener('message', (event: MessageEvent<CompareRequest>) => {
  const { id, oldText, newText } = event.data
  const kinds = Uint8Array.from(diffTextLines(oldText, newText), ({ kind }) => LINE_KINDS.indexOf(kind))
  const reply: CompareReply = { id, kinds }
  postMessage(reply, { transfer: [kinds.buffer] })
})
