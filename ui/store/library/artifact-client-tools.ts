import { CAPTURE_VIEW } from '@shared/browser-views.ts'
import type { ClientToolResult } from '@shared/contract/assistant.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { artifactRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { Fields } from '@/model/ai/tool-values.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import type { BrowserViewApi } from '@/platform/guest-views.ts'
import { state } from '../app/state.ts'
import {
  type BrowserToolContext,
  clientToolSuccess,
  NO_BROWSER,
  requiredStringArg,
} from '../browser-views/browser-tools.ts'
import { activeBrowserViewId, disposeBrowserView } from '../browser-views/browser-views.ts'
import { ensureArtifactPage, isArtifactPageOld, reloadArtifactPage } from './artifact-pages.ts'

const LOAD_MS = 10_000
/** How long a page gets to draw after its data is loaded, in milliseconds. */
const SETTLE_MS = 300

async function waitForArtifactView(api: BrowserViewApi, browserId: string): Promise<void> {
  await api.act(browserId, { type: 'waitFor', timeoutMs: LOAD_MS })
  await new Promise(done => setTimeout(done, SETTLE_MS))
}

async function openArtifactForAgent(
  id: string,
  api: BrowserViewApi,
  { onTarget, runner }: BrowserToolContext,
): Promise<ClientToolResult> {
  // With `focus: false`, because the person may be typing elsewhere.
  const pane = await runner.openArtifact(id, undefined, { focus: false })
  if (!pane) throw new Error('Could not open the artifact')
  const browserId = artifactRuntimeKey(pane.paneId)
  await ensureArtifactPage(api, browserId, id)
  activeBrowserViewId.value = browserId
  onTarget(browserId, true)
  await waitForArtifactView(api, browserId)
  return clientToolSuccess({ browser_id: browserId })
}

/**
 * Takes a screenshot of an artifact. If no pane shows the artifact, it is loaded in a hidden page, which is closed afterwards.
 */
async function captureArtifactImage(
  id: string,
  fullPage: boolean,
  api: BrowserViewApi,
  { onTarget }: BrowserToolContext,
): Promise<ClientToolResult> {
  const pane = allTabs(state)
    .flatMap(({ root }) => listLayoutPanes(root))
    .find(({ binding }) => binding?.kind === 'artifact' && binding.artifactId === id)
  const browserId = pane
    ? artifactRuntimeKey(pane.id)
    : `${CAPTURE_VIEW}${id}:${Math.random().toString(36).slice(2, 8)}`
  try {
    await ensureArtifactPage(api, browserId, id)
    // Hidden pages don't reload by themselves after the agent has changed the artifact.
    if (isArtifactPageOld(browserId)) await reloadArtifactPage(api, browserId)
    // The pane may be the person's, and the agent only looks at it.
    if (pane) onTarget(browserId, false)
    await waitForArtifactView(api, browserId)
    const { image, state: page } = await api.act(browserId, { type: 'screenshot', fullPage })
    if (!image) throw new Error('The capture returned no image')
    const text = `${page.title || 'Untitled'} (${image.width}×${image.height})`
    return clientToolSuccess({ artifact_id: id }, [
      { type: 'image', data: image.data, mimeType: image.mimeType },
      { type: 'text', text },
    ])
  } finally {
    if (!pane) disposeBrowserView(browserId)
  }
}

/** Takes a screenshot of an artifact for an agent, or opens the artifact for the person. */
export async function runArtifactClientTool(
  name: string,
  input: Fields,
  context: BrowserToolContext,
): Promise<ClientToolResult> {
  if (!context.api) throw new Error(NO_BROWSER)
  const id = requiredStringArg(input, 'id')
  return name === 'artifact_open'
    ? openArtifactForAgent(id, context.api, context)
    : captureArtifactImage(id, input.full_page === true, context.api, context)
}
