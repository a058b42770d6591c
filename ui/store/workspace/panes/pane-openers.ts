/*
 * Turns requests for certain content, such as a script, a shell or a pull request, into a binding
 * and a placement, and hands both to the `openPane` it was given, which does the opening. Three
 * small helpers set the usual placements, and the openers add what differs: reuse, focus, or the
 * shell to remember. `createPaneNavigation` passes in its own `openPane`, so these openers go
 * through its checks for glances and activations. The openers here only read the app state, for
 * automations, settings and terminal sessions.
 */
import {
  type AiPaneAgent,
  createAiBinding,
  createArtifactBinding,
  createAutomationBinding,
  createCustomScriptBinding,
  createLibraryContentBinding,
  createPullRequestBinding,
  createScriptBinding,
  createShellBinding,
  createShellBindingInstance,
  type FieldsOf,
} from '@shared/workspace/pane-binding-factories.ts'
import type {
  CustomScriptBinding,
  PaneBinding,
  PullRequestBinding,
  ShellBinding,
} from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey, getShellLocationKey, stripEnvSuffix } from '@shared/workspace/runtime-keys.ts'
import type { TerminalPaneState } from '@shared/contract/terminals.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { withProjectForgeOrigin } from '@/model/pull-requests/references.ts'
import type { ShellNames } from '../base/shell-names.ts'
import type { WorkspaceSelectors } from '../base/workspace-selectors.ts'
import type { TerminalSessionsSlice } from '../../terminals/terminal-sessions-slice.ts'
import { bindHere, type Whereabouts } from './bind-here.ts'
import { createGitPaneOpeners, type GitPaneOpeners } from './git-pane-openers.ts'
import type { OpenedPane, OpenPane, OpenPaneRequest, PaneTarget } from './open-pane-request.ts'
import type { PullRequestOpenOptions } from './pane-view-state.ts'
import { createTaskPaneOpeners, type TaskPaneOpeners } from './task-pane-openers.ts'

/**
 * Null means that no pane was opened, so callers have to check the result before they use its
 * `paneId`.
 */
type Opened = Promise<OpenedPane | null>
type ShellFields = FieldsOf<ShellBinding>
type CommandFields = Parameters<typeof createCustomScriptBinding>[0]
type PullRequestFields = FieldsOf<PullRequestBinding>

export interface PaneOpeners extends GitPaneOpeners, TaskPaneOpeners {
  openPane: OpenPane
  openScript: (scriptId: string) => Opened
  /**
   * Opens a script in its own tab. With `inCheckout`, it runs in the project's own folder even if the active tab uses a worktree.
   */
  openScriptInDedicatedTab: (scriptId: string, options?: { inCheckout?: boolean; focus?: boolean }) => Opened
  openScriptInNewTab: (scriptId: string) => Opened
  addScriptToActiveDashboard: (scriptId: string) => Opened
  openShellInDedicatedTab: (shell: ShellFields) => Opened
  openShellInNewTab: (shell: ShellFields) => Opened
  openShellInNewDedicatedTab: (shell: ShellFields) => Opened
  openCustomScriptInDedicatedTab: (script: FieldsOf<CustomScriptBinding>) => Opened
  /** Runs an automation's command in a pane. Resolves to its terminal session, and rejects if none was started. */
  openAutomationShellPane: (script: CommandFields & { focus?: boolean }) => Promise<TerminalPaneState>
  /** Opens the pane of an automation. Resolves to null if the automation no longer exists. */
  openAutomationPane: (automationId: string, mode?: 'activeTab' | 'dedicated') => Opened
  openAutomationPaneInDedicatedTab: (automationId: string) => Opened
  openAutomationPaneInActiveTab: (automationId: string) => Opened
  openLibraryContentPaneInDedicatedTab: (projectId: string | null, label: string, type?: string) => Opened
  /** Opens an artifact in the active tab or in a new one, depending on the settings. */
  openArtifact: (artifactId: string, label?: string, options?: { focus?: boolean }) => Opened
  openPullRequestPaneInDedicatedTab: (fields: PullRequestFields, options?: PullRequestOpenOptions) => Opened
  openPullRequestPaneInActiveTab: (fields: PullRequestFields, options?: PullRequestOpenOptions) => Opened
  openAiPaneInDedicatedTab: (agent: AiPaneAgent, cwd: string, label: string, threadId?: string) => Opened
  addAiPaneToActiveTab: (agent: AiPaneAgent, cwd: string, label: string, threadId?: string) => Opened
  addBindingToPaneTarget: (target: PaneTarget, binding: PaneBinding) => Promise<string | null>
}

export function createPaneOpeners(
  openPane: OpenPane,
  state: AppState,
  store: Pick<ShellNames, 'resolveBindingLabel'> &
    Pick<TerminalSessionsSlice, 'runScript'> &
    Pick<WorkspaceSelectors, 'getNameOfRuntime' | 'isAtWork' | 'listShellKeys'> &
    Whereabouts,
): PaneOpeners {
  // Leaves out `binding` and `placement`, so that the extra fields, which are spread last, can't
  // replace what the helpers below set.
  type More = Omit<OpenPaneRequest, 'binding' | 'placement'>
  // A `reuse` in `more` replaces the default as a whole and isn't merged with it. Callers that
  // pass `{ anyOpenPane: true }` must therefore repeat `dedicated: true` to keep it.
  const dedicated = (binding: PaneBinding, more?: More) =>
    openPane({ binding, placement: { mode: 'dedicated' }, reuse: { dedicated: true }, ...more })
  // Unlike `dedicated`, this asks for no reuse, so a caller that accepts an existing pane has to
  // say so in `more`.
  const newTab = (binding: PaneBinding, more?: More) =>
    openPane({ binding, placement: { mode: 'newTab' }, ...more })
  const activeTab = (binding: PaneBinding, more?: More) =>
    openPane({ binding, placement: { mode: 'activeTab' }, ...more })

  // The label is resolved here because `findShellThere` later compares it with the names of
  // running terminals.
  const shellBinding = (shell: ShellFields) =>
    store.resolveBindingLabel(createShellBinding(shell)) as ShellBinding
  /**
   * Finds an existing terminal in the folder: first one in which something runs, even without a pane, then one with the same
   * name.
   */
  function findShellThere(binding: ShellBinding): ShellBinding {
    const keyOf = (shell: ShellBinding) => getBindingRuntimeKey(shell, '')
    // A binding with an instance already points to one particular terminal, so there is nothing to
    // search for.
    if (binding.instanceId) return binding
    const there = store.listShellKeys(getShellLocationKey(binding)).flatMap(key => {
      // The instance is read back from the key: one that ends in `:instance:7` gives `7`, and one
      // without that part gives undefined.
      const shell = { ...binding, instanceId: stripEnvSuffix(key).split(':instance:')[1] }
      // The key is built again from the candidate and must match exactly. Keys that this binding
      // can't reproduce are dropped, since opening the candidate would lead to another terminal.
      return keyOf(shell) === key ? shell : []
    })
    const called = there.filter(shell => store.getNameOfRuntime(keyOf(shell)) === binding.label)
    // Terminals with the same name come first and appear twice, which is harmless because only the
    // first match is taken. Suppose A, B and C are there and B has the name. The list is then B,
    // A, B, C: if A and C are busy, A is chosen; if B is busy too, B; and if none is, B again.
    // With no terminals at all, the binding is returned unchanged.
    const all = [...called, ...there]
    return all.find(shell => store.isAtWork(keyOf(shell))) ?? all[0] ?? binding
  }
  const pullRequestBinding = (fields: PullRequestFields) =>
    createPullRequestBinding(withProjectForgeOrigin(state, fields))
  function automationBinding(automationId: string): PaneBinding | null {
    const automation = state.data.automations.find(({ id }) => id === automationId)
    return automation ? createAutomationBinding(automationId, automation.projectId, automation.name) : null
  }
  // If the automation is gone, this resolves to null and `open` isn't called.
  const openAutomation = async (automationId: string, open: (binding: PaneBinding) => Opened) => {
    const binding = automationBinding(automationId)
    return binding && open(binding)
  }

  return {
    ...createGitPaneOpeners(openPane),
    ...createTaskPaneOpeners(openPane, state),
    openPane,
    openScript: scriptId =>
      openPane({
        binding: createScriptBinding(scriptId),
        placement: { mode: 'activeTab', defaultTemplateGate: false },
        reuse: { anyOpenPane: true },
      }),
    openScriptInDedicatedTab(scriptId, { inCheckout = false, focus } = {}) {
      const binding = createScriptBinding(scriptId)
      // With `anyOpenPane`, a pane that shows the script is also found in a tab with others.
      const reuse = { dedicated: true, anyOpenPane: true }
      return dedicated(inCheckout ? binding : bindHere(store, binding), { reuse, focus })
    },
    openScriptInNewTab: scriptId =>
      newTab(bindHere(store, createScriptBinding(scriptId)), { reuse: { anyOpenPane: true } }),
    addScriptToActiveDashboard: scriptId => activeTab(createScriptBinding(scriptId)),
    openShellInDedicatedTab(shell) {
      // `bindHere` has to run before the search, because `findShellThere` looks for terminals at
      // the location of the binding it gets.
      const binding = findShellThere(bindHere(store, shellBinding(shell)))
      const reuse = { dedicated: true, anyOpenPane: true }
      return dedicated(binding, { reuse, rememberShell: { binding, when: 'always' } })
    },
    openShellInNewTab(shell) {
      const binding = bindHere(store, shellBinding(shell))
      return newTab(binding, { rememberShell: { binding, when: 'onCreate' } })
    },
    openShellInNewDedicatedTab(shell) {
      const binding = shellBinding(shell)
      // The new instance keeps this shell apart from those already open, so no search is made. The
      // binding to remember is the one without the new instance.
      return newTab(bindHere(store, createShellBindingInstance(binding)), {
        rememberShell: { binding, when: 'always' },
      })
    },
    openCustomScriptInDedicatedTab: fields => dedicated(createCustomScriptBinding(fields)),
    async openAutomationShellPane({ focus, ...fields }) {
      // The automatic start is turned off because `runScript` below starts the command itself, and
      // it would otherwise run twice.
      const pane = await dedicated(createCustomScriptBinding(fields), {
        focus,
        effects: { autoRunCommand: 'never' },
      })
      if (!pane) throw new Error('Could not create automation shell pane.')
      await store.runScript(pane.paneId)
      // The terminal is looked up only after `runScript` has finished, because its session is what
      // shows that the start succeeded.
      const terminal = state.terminalPanes[pane.paneId]
      if (!terminal?.sessionId) throw new Error('Automation shell pane did not start a terminal session.')
      return terminal
    },
    openAutomationPane: (automationId, mode = 'dedicated') =>
      openAutomation(automationId, mode === 'activeTab' ? activeTab : dedicated),
    openAutomationPaneInDedicatedTab: automationId => openAutomation(automationId, dedicated),
    openAutomationPaneInActiveTab: automationId => openAutomation(automationId, activeTab),
    openLibraryContentPaneInDedicatedTab: (projectId, label, type = 'screenshot') =>
      dedicated(createLibraryContentBinding({ projectId, label, filter: { type } })),
    openArtifact: (artifactId, label, { focus } = {}) =>
      openPane({
        binding: createArtifactBinding(artifactId, label),
        placement: { mode: state.settings.artifactOpenMode === 'tab' ? 'dedicated' : 'activeTab' },
        reuse: { anyOpenPane: true },
        focus,
      }),
    openPullRequestPaneInDedicatedTab: (fields, pullRequestOptions) =>
      dedicated(pullRequestBinding(fields), { pullRequestOptions }),
    openPullRequestPaneInActiveTab: (fields, pullRequestOptions) =>
      activeTab(pullRequestBinding(fields), { pullRequestOptions }),
    openAiPaneInDedicatedTab: (agent, cwd, label, threadId) =>
      dedicated(createAiBinding(agent, cwd, label, threadId), { reuse: {}, callerThreadId: threadId }),
    addAiPaneToActiveTab: (agent, cwd, label, threadId) =>
      activeTab(createAiBinding(agent, cwd, label, threadId), { callerThreadId: threadId }),
    async addBindingToPaneTarget(target, binding) {
      const shown = store.resolveBindingLabel(binding)
      // `createPaneNavigation` passes this mode on even if a glance was asked for, so the pane
      // goes to the given target.
      const opened = await openPane({
        binding: shown,
        placement: { mode: 'paneTarget', target },
        ...(shown.kind === 'shell' && { rememberShell: { binding: shown, when: 'beforeCommit' } }),
      })
      return opened?.paneId ?? null
    },
  }
}
