import { createBrowserBinding } from '@shared/workspace/pane-binding-factories.ts'
import { useVelmora } from '../useVelmora.ts'

const REPEAT_MS = 3000
let last = { url: '', at: 0 }

/** A link of an artifact that the person pressed opens beside it. One press may be told several times. */
export function openArtifactLink(url: string): void {
  const at = Date.now()
  if (url === last.url && at - last.at < REPEAT_MS) return
  last = { url, at }
  void useVelmora().openPane({ binding: createBrowserBinding(url), placement: { mode: 'activeTab' } })
}
