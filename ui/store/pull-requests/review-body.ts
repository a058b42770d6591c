import { type Ref, ref } from 'vue'

const bodies = new Map<string, Ref<string>>()

/** The summary of a pane's review where no drafts are kept; it stays as long as the page. */
export function reviewBodyFallback(paneId: string): Ref<string> {
  let body = bodies.get(paneId)
  if (!body) bodies.set(paneId, (body = ref('')))
  return body
}
