/*
 * Measures how quickly the app answers tool calls of an agent. For each tool a new thread is
 * opened in the page, and the scripted agent gets a prompt to time the tool; its reply in the
 * thread is the list of times.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { root } from '../root.mjs'
import { median, openApp } from './start.mjs'

export const title = 'Assistant'

const TOOLS = ['list_workspace_tabs', 'list_settings', 'list_scripts']

/** Time of a tool call: from the agent's request through the window to its reply. */
export async function measure() {
  // Set before `openApp`, so that they are in the environment when the app starts.
  process.env.ORVO_SCRIPTED_AGENT = join(root, 'tests', 'support', 'scripted-agent.mjs')
  process.env.ORVO_SCRIPTED_STEP_MS = '0'
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const app = await openApp(folder)
  const figures = []
  for (const tool of TOOLS) {
    const times = await app.page.evaluate(
      async ([tool, cwd]) => {
        const { invoke } = window.sidecar
        const threadId = crypto.randomUUID()
        const spec = { agentId: 'scripted', label: 'Orvo', threadId, cwd, purpose: 'orvo' }
        await invoke('ensure_ai_session_view', { spec })
        await invoke('send_ai_session_prompt', { threadId, request: { prompt: `time ${tool} 30` } })
        for (;;) {
          await new Promise(done => setTimeout(done, 100))
          const { status, turns } = await invoke('get_ai_session_view', { threadId })
          const said = turns.at(-1)?.items.find(({ kind }) => kind === 'text')?.segment.text
          // Both conditions are needed: a ready thread may have no text yet, and a text may still
          // be growing. A reply of `12 8 9` becomes [12, 8, 9].
          if (status === 'ready' && said) return said.split(' ').map(Number)
        }
      },
      [tool, folder],
    )
    // The first call also loads the tools.
    figures.push([`${tool} answers in (wanted: below 50 ms)`, `${median(times.slice(1)).toFixed(1)} ms`])
    // Only the first tool's first call comes before any other in this app, so it gets a row of its
    // own.
    if (tool === TOOLS[0]) figures.push(['the first answer of all', `${times[0].toFixed(0)} ms`])
  }
  await app.quit()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  return figures
}
