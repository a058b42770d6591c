import type { Velmora } from '../useVelmora.ts'

type Opener = Velmora['openCustomScriptInDedicatedTab']
/**
 * Runs a command in a terminal in a tab of its own, because it may ask for a password, or take minutes. Runs it again if the tab is still
 * there from an earlier press: the command may have failed then, and what its output says may no longer be true.
 */
export async function runInOwnTab(
  store: Pick<Velmora, 'openCustomScriptInDedicatedTab' | 'runScript'>,
  script: Parameters<Opener>[0],
): ReturnType<Opener> {
  const pane = await store.openCustomScriptInDedicatedTab(script)
  if (pane) await store.runScript(pane.paneId)
  return pane
}
