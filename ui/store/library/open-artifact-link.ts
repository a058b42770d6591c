import { createBrowserBinding } from '@shared/workspace/pane-binding-factories.ts'
import { useVelmora } from '../useVelmora.ts'

const REPEAT_MS = 3000
let last = { url: '', at: 0 }

/** Opens a link that was clicked in an artifact. A click may cause several events, so repeated ones are ignored. */
export function openArtifactLink(url: string): void {
  const at = Date.now()
  if (url === last.url && at - last.at < REPEAT_MS) return
  last = { url, at }
  void useVelmora().openPane({ binding: createBrowserBinding(url), placement: { mode: 'activeTab' } })
}
