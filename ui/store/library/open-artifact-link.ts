import { createBrowserBinding } from '@shared/workspace/pane-binding-factories.ts'
import { useVelmora } from '../useVelmora.ts'

const REPEAT_MS = 3000
let last = { url: '', at: 0 }

/** Opens a link clicked in an artifact in a browser pane. Ignores repeated events of the same click. */
export function openArtifactLink(url: string): void {
  const at = Date.now()
  if (url === last.url && at - last.at < REPEAT_MS) return
  last = { url, at }
  void useVelmora().openPane({ binding: createBrowserBinding(url), placement: { mode: 'activeTab' } })
}
