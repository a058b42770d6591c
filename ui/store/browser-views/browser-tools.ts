import {
  type BrowserViewAction,
  type BrowserViewActionResult,
  type BrowserViewState,
  type ElementTarget,
  isNavigableUrl,
} from '@shared/browser-views.ts'
import type { ClientToolResult } from '@shared/contract/assistant.ts'
import { createBrowserBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { Fields } from '@/model/ai/tool-values.ts'
import { isArtifactUrlFor } from '@/model/library/artifact-tool-names.ts'
import type { BrowserViewApi } from '@/platform/guest-views.ts'
import type { Velmora } from '../useVelmora.ts'
import { collectBrowserTargets, findAgentPage, resolveBrowserTarget } from './browser-targets.ts'
import { activeBrowserViewId, ensureBrowserView } from './browser-views.ts'

export interface BrowserToolContext {
  api: BrowserViewApi | null
  runner: Pick<Velmora, 'openPane' | 'openArtifact'>
  threadId: string
  /** Shows the agent's name beside a page. With `isGiven`, the agent goes on there when it names no page. */
  onTarget: (browserId: string, isGiven: boolean) => void
}
type Tool = (
  input: Fields,
  context: BrowserToolContext & { api: BrowserViewApi },
) => Promise<ClientToolResult>

export const NO_BROWSER = 'Browser panes are only available in the desktop app'

export const clientToolSuccess = (
  output: unknown,
  content?: ClientToolResult['content'],
): ClientToolResult => ({ success: true, output, error: null, ...(content && { content }) })
const optionalStringArg = (input: Fields, name: string): string | undefined =>
  typeof input[name] === 'string' && input[name] ? input[name] : undefined
export function requiredStringArg(input: Fields, name: string): string {
  const value = optionalStringArg(input, name)
  if (!value) throw new Error(`Missing "${name}"`)
  return value
}
const numberArg = (input: Fields, name: string) => (typeof input[name] === 'number' ? input[name] : undefined)
function browserTargetArg(input: Fields): ElementTarget | undefined {
  const [ref, selector] = [optionalStringArg(input, 'ref'), optionalStringArg(input, 'selector')]
  return ref || selector ? { ref, selector } : undefined
}
const browserToolState = ({ browserId, loading, title, url }: BrowserViewState) => ({
  browser_id: browserId,
  url,
  title,
  loading,
})

/**
 * Actions that would change the web page or move the focus while the person is typing. They wait for a pause in typing. A page on
 * which an agent does this becomes its own, unlike one that it only reads.
 */
const DISTURBS = new Set<BrowserViewAction['type']>([
  'back',
  'click',
  'forward',
  'navigate',
  'pressKey',
  'reload',
  'type',
])
async function actBesidePerson(
  api: BrowserViewApi,
  browserId: string,
  action: BrowserViewAction,
): Promise<BrowserViewActionResult> {
  if (DISTURBS.has(action.type)) await api.act(browserId, { type: 'awaitPause' })
  return api.act(browserId, action)
}

/**
 * Creates a tool that runs one action on a web page. The result contains the page's URL, from which the backend decides whether
 * the agent may read it.
 */
const acting =
  (
    read: (input: Fields) => BrowserViewAction,
    answer = ({ state }: BrowserViewActionResult) => clientToolSuccess(browserToolState(state)),
  ): Tool =>
  async (input, context) => {
    const action = read(input)
    const named = optionalStringArg(input, 'browser_id')
    const { browserId } = await resolveBrowserTarget(context, named, DISTURBS.has(action.type))
    const done = await actBesidePerson(context.api, browserId, action)
    const result = answer(done)
    return { ...result, output: { url: done.state.url, ...(result.output as Fields) } }
  }

const navigate: Tool = async (input, context) => {
  const [url, wish] = [optionalStringArg(input, 'url'), optionalStringArg(input, 'action')]
  if (!url && !wish) throw new Error('Pass a url or an action')
  const browserId = optionalStringArg(input, 'browser_id')
  if (url && !browserId && !findAgentPage(context.threadId)) return open(input, context)
  const target = await resolveBrowserTarget(context, browserId, true)
  if (url && target.artifactId && !isArtifactUrlFor(url, target.artifactId))
    throw new Error('An artifact view can only navigate to its own pages; use browser_open for other URLs')
  const step = wish === 'back' || wish === 'forward' ? wish : 'reload'
  const action: BrowserViewAction = url ? { type: 'navigate', url } : { type: step }
  const { state } = await actBesidePerson(context.api, target.browserId, action)
  return clientToolSuccess(browserToolState(state))
}
const open: Tool = async (input, { api, onTarget, runner }) => {
  const wanted = requiredStringArg(input, 'url')
  if (!isNavigableUrl(wanted))
    throw new Error(`Cannot open ${wanted}: only http, https, file and about URLs load in the browser`)
  const binding = createBrowserBinding(wanted)
  const { browserId, url } = binding
  const mode = input.new_tab === true ? 'newTab' : 'activeTab'
  // With `focus: false`, because the person may be typing elsewhere.
  const opened = await runner.openPane({ binding, placement: { mode }, focus: false })
  if (!opened) throw new Error('Could not open a browser pane')
  await ensureBrowserView(api, browserId, url)
  activeBrowserViewId.value = browserId
  onTarget(browserId, true)
  const { state } = await api.act(browserId, { type: 'waitFor' })
  return clientToolSuccess(browserToolState(state))
}
const list: Tool = async (_, { threadId }) => {
  const own = findAgentPage(threadId)?.browserId
  return clientToolSuccess({
    browsers: collectBrowserTargets().map(({ artifactId, browserId, title, url }) => ({
      browser_id: browserId,
      url,
      title,
      last_used: browserId === activeBrowserViewId.value,
      is_yours: browserId === own,
      ...(artifactId && { kind: 'artifact', artifact_id: artifactId }),
    })),
  })
}

const tools: Readonly<Record<string, Tool>> = {
  browser_list: list,
  browser_open: open,
  browser_navigate: navigate,
  browser_snapshot: acting(
    () => ({ type: 'snapshot' }),
    ({ state, text = '' }) => clientToolSuccess(browserToolState(state), [{ type: 'text', text }]),
  ),
  browser_click: acting(input => {
    const target = browserTargetArg(input)
    if (!target) throw new Error('Pass a ref from browser_snapshot or a selector')
    return { type: 'click', target }
  }),
  browser_type: acting(input => ({
    type: 'type',
    target: browserTargetArg(input),
    text: requiredStringArg(input, 'text'),
    clear: input.clear === true,
    submit: input.submit === true,
  })),
  browser_press_key: acting(input => ({ type: 'pressKey', key: requiredStringArg(input, 'key') })),
  browser_scroll: acting(input => ({
    type: 'scroll',
    target: browserTargetArg(input),
    deltaX: numberArg(input, 'delta_x') ?? 0,
    deltaY: numberArg(input, 'delta_y') ?? 0,
  })),
  browser_evaluate: acting(
    input => ({ type: 'evaluate', expression: requiredStringArg(input, 'expression') }),
    ({ value = null }) => clientToolSuccess({ value }),
  ),
  browser_wait_for: acting(input => ({
    type: 'waitFor',
    text: optionalStringArg(input, 'text'),
    selector: optionalStringArg(input, 'selector'),
    timeoutMs: numberArg(input, 'timeout_ms'),
  })),
  browser_screenshot: acting(
    input => ({ type: 'screenshot', fullPage: input.full_page === true }),
    ({ image, state }) => {
      if (!image) throw new Error('The capture returned no image')
      const { data, height, mimeType, width } = image
      const text = `${state.title || 'Untitled'} — ${state.url} (${width}×${height})`
      return clientToolSuccess(browserToolState(state), [
        { type: 'text', text },
        { type: 'image', data, mimeType },
      ])
    },
  ),
  browser_console_logs: acting(
    input => ({ type: 'consoleLogs', clear: input.clear === true }),
    ({ logs = [] }) => clientToolSuccess({ logs }),
  ),
}

export async function runBrowserTool(
  name: string,
  input: Fields,
  context: BrowserToolContext,
): Promise<ClientToolResult> {
  const { api } = context
  if (!api) throw new Error(NO_BROWSER)
  const tool = Object.hasOwn(tools, name) ? tools[name] : undefined
  if (!tool) throw new Error(`Unknown browser tool: ${name}`)
  return tool(input, { ...context, api })
}
