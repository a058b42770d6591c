import { compareLineKinds } from './diff-line-table.ts'

export interface CompareRequest {
  id: number
  oldText: string
  newText: string
}
export interface CompareReply {
  id: number
  kinds: Uint8Array
}

// The page imports the types only.
addEventListener('message', (event: MessageEvent<CompareRequest>) => {
  const { id, oldText, newText } = event.data
  const reply: CompareReply = { id, kinds: compareLineKinds(oldText, newText) }
  postMessage(reply, { transfer: [reply.kinds.buffer] })
})
