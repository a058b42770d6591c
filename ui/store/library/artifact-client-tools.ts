import type { ClientToolResult } from '@shared/contract/assistant.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { artifactRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { Fields } from '@/model/ai/tool-values.ts'
import { artifactUrl } from '@/model/library/artifact-types.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { BrowserViewApi } from '@/platform/guest-views.ts'
import { state } from '../app/state.ts'
import {
  activeBrowserViewId,
  disposeBrowserView,
  ensureBrowserView,
  getBrowserViewApi,
} from '../browser-views/browser-views.ts'
import { useVelmora, type Velmora } from '../useVelmora.ts'

const LOAD_MS = 10_000
/** What a page draws once it has its data. */
const SETTLE_MS = 300

export interface ArtifactToolContext {
  api: BrowserViewApi | null
  runner: Pick<Velmora, 'openArtifact'>
  /** Called with the view of a pane that the call works in. */
  onTarget: (browserId: string) => void
}

async function waitForArtifactView(api: BrowserViewApi, browserId: string): Promise<void> {
  await api.act(browserId, { type: 'waitFor', timeoutMs: LOAD_MS })
  await new Promise(done => setTimeout(done, SETTLE_MS))
}

async function openArtifactForAgent(
  id: string,
  api: BrowserViewApi,
  { onTarget, runner }: ArtifactToolContext,
): Promise<ClientToolResult> {
  // The person goes on where they are.
  const pane = await runner.openArtifact(id, undefined, { focus: false })
  if (!pane) throw new Error('Could not open the artifact')
  const browserId = artifactRuntimeKey(pane.paneId)
  activeBrowserViewId.value = browserId
  await ensureBrowserView(api, browserId, artifactUrl(id), 'artifact')
  onTarget(browserId)
  await waitForArtifactView(api, browserId)
  return { success: true, output: { browser_id: browserId }, error: null }
}

/** Also of one that nobody shows. */
async function captureArtifactImage(
  id: string,
  fullPage: boolean,
  api: BrowserViewApi,
  { onTarget }: ArtifactToolContext,
): Promise<ClientToolResult> {
  const pane = allTabs(state)
    .flatMap(({ root }) => listLayoutPanes(root))
    .find(({ binding }) => binding?.kind === 'artifact' && binding.artifactId === id)
  const browserId = pane
    ? artifactRuntimeKey(pane.id)
    : `artifact-capture:${id}:${Math.random().toString(36).slice(2, 8)}`
  try {
    await ensureBrowserView(api, browserId, artifactUrl(id), 'artifact')
    if (pane) onTarget(browserId)
    await waitForArtifactView(api, browserId)
    const { image, state: page } = await api.act(browserId, { type: 'screenshot', fullPage })
    if (!image) throw new Error('The capture returned no image')
    const text = `${page.title || 'Untitled'} (${image.width}×${image.height})`
    return {
      success: true,
      output: { artifact_id: id },
      error: null,
      content: [
        { type: 'image', data: image.data, mimeType: image.mimeType },
        { type: 'text', text },
      ],
    }
  } finally {
    if (!pane) disposeBrowserView(browserId)
  }
}

/** Shows an agent how an artifact looks, or shows the artifact to the person. */
export async function runArtifactClientTool(
  name: string,
  input: Fields,
  context: ArtifactToolContext,
): Promise<ClientToolResult> {
  if (!context.api) throw new Error('Browser panes are only available in the desktop app')
  const { full_page: fullPage, id } = input
  if (typeof id !== 'string' || !id) throw new Error('Missing "id"')
  return name === 'artifact_open'
    ? openArtifactForAgent(id, context.api, context)
    : captureArtifactImage(id, fullPage === true, context.api, context)
}

/** Does what an agent asked for and answers it, unless another window does. */
export async function answerArtifactCall(
  sessionId: string,
  { input, requestId, toolName }: { requestId: string; toolName: string; input: Fields },
): Promise<void> {
  if (!(await invokeBackend('take_ai_client_tool_call', { requestId }).catch(() => false))) return
  const context = { api: getBrowserViewApi(), runner: useVelmora(), onTarget: () => {} }
  const result = await runArtifactClientTool(toolName, input, context).catch(
    (error: unknown): ClientToolResult => ({ success: false, output: {}, error: toErrorMessage(error) }),
  )
  await invokeBackend('respond_ai_client_tool', { sessionId, requestId, result })
}
