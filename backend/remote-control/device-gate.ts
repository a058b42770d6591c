import { homedir } from 'node:os'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { CommandName, EventName, EventPayload } from '@shared/contract/index.ts'
import {
  COMMAND_RIGHTS,
  EVENT_RIGHTS,
  type JudgedCommand,
  type Right,
} from '@shared/remote-control/command-rights.ts'
import type { AppDataChange } from '@shared/contract/workspace.ts'
import {
  isPermissionGranted,
  type RemoteControlPermission,
  remoteControlPermissionCatalog,
} from '@shared/remote-control/permissions.ts'
import { WITHOUT_PLACES } from '@shared/remote-control/place-fields.ts'
import { formatMissingPermissions } from '@shared/tasks/task-permissions.ts'
import { isOfAssistant } from '../ai/thread-rights.ts'
import type { Backend, Invoke } from '../service.ts'
import { hideFromDevices } from '../settings/device-settings.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listProjects, readPart } from '../workspace/app-data.ts'
import { hideInRecords, hideTalk } from './hide-in-records.ts'
import type { Judges, Needed } from './judge.ts'
import { createAiJudges, type FindThread } from './judge-ai.ts'
import { createAutomationJudges } from './judge-automations.ts'
import { createLayoutJudges } from './judge-layouts.ts'
import { createTaskJudges } from './judge-tasks.ts'
import { createTerminalEventJudges, createTerminalJudges, holdsCommand } from './judge-terminals.ts'
import { KnownPlaces } from './known-places.ts'
import { runsHooks } from './project-hooks.ts'

/** Matches addresses on other computers: those with a protocol, and the short form "user@host:path". */
const ELSEWHERE = /^(?:(?:https?|ssh|git):\/\/|(?:\w[\w.-]*@)?\w[\w.-]+:(?![\\/]{2}))/i
/** Error for a page that may open no terminals. The page knows it by this text, and goes on without them. */
const NO_TERMINALS = 'Remote terminals and scripts are both disabled'

const labelOf = (key: RemoteControlPermission) =>
  remoteControlPermissionCatalog.find(entry => entry.key === key)?.label ?? key

export class DeviceGate {
  private readonly places: KnownPlaces
  private readonly judges: Judges
  private readonly eventJudges: ReturnType<typeof createTerminalEventJudges>

  constructor(
    private readonly backend: Backend,
    invoke: Invoke,
    findThread: FindThread,
  ) {
    const places = (this.places = new KnownPlaces(backend))
    const documents = () => backend.database.documents
    this.judges = {
      ...createAiJudges(invoke, findThread, places, (command, payload) => this.require(command, payload)),
      ...createAutomationJudges(
        id => readPart(documents(), 'automations').find(automation => automation.id === id)?.graph,
        () => readSettings(documents()).globalVariables?.map(({ name }) => name) ?? [],
      ),
      ...createTaskJudges(invoke, places, () => listProjects(documents())),
      ...createTerminalJudges(invoke),
      ...createLayoutJudges(() => [readPart(documents(), 'dashboards'), readPart(documents(), 'templates')]),
      async clone_git_repository({ url, parentDir }) {
        await places.requireOpen({ cwd: parentDir })
        // Only the address of another computer is allowed. With a local path, a device could copy any repository of this
        // computer.
        if (!ELSEWHERE.test(url.trim())) throw new Error('Only the computer itself can clone from a folder.')
        return ['allowGitMutations', 'allowProjectManagement']
      },
      // With a text of its own, a device could write any file of the project, such as a script that runs later.
      resolve_git_conflict_file: ({ resolution }) => [
        'allowGitMutations',
        ...(resolution.kind === 'side' ? [] : (['allowTerminals'] as const)),
      ],
      upload_forge_attachment({ path }) {
        // With a path, a device could send secrets of a project to a stranger's forge.
        if (path) throw new Error('Only the computer itself can attach a file by its path.')
        return ['allowGitMutations']
      },
      async discover_project_candidates({ roots = [homedir()] }) {
        await Promise.all(roots.map(root => places.requireBrowsable(root)))
        return []
      },
    }
    this.eventJudges = createTerminalEventJudges(
      paneId => documents().get<{ key: string }>('terminal-pane', paneId)?.key,
    )
  }

  private isGranted(key: RemoteControlPermission): boolean {
    return isPermissionGranted(readSettings(this.backend.database.documents).remoteControlPermissions, key)
  }
  private missing(needed: Needed): string[] {
    return [...new Set(needed)].filter(key => !this.isGranted(key)).map(labelOf)
  }

  async require(name: string, payload: unknown): Promise<void> {
    if (!Object.hasOwn(COMMAND_RIGHTS, name)) throw new Error(`Unknown command: ${name}`)
    const right: Right = COMMAND_RIGHTS[name as CommandName]
    if (right === 'desktop') throw new Error('This can only be done on the computer itself.')
    const needed = right === 'payload' ? await this.judge(name as JudgedCommand, payload) : fixed(right)
    const missing = this.missing(needed)
    if (missing.length && (name === 'list_terminal_pane_states' || name === 'list_cloudflare_tunnels'))
      throw new Error(NO_TERMINALS)
    if (missing.length)
      throw new Error(
        `${formatMissingPermissions(missing)}. Enable them in Settings → Remote control on the desktop.`,
      )
    if (!(WITHOUT_PLACES as readonly string[]).includes(name)) await this.places.requireOpen(payload)
    if (right === 'git' && !this.isGranted('allowScripts')) await this.requireNoHooks(payload)
  }
  private async requireNoHooks(payload: unknown): Promise<void> {
    const { cwd, projectCwd, worktreePath } = (payload ?? {}) as Record<string, string | undefined>
    const folders = [cwd, projectCwd, worktreePath].filter(folder => folder !== undefined)
    if ((await Promise.all(folders.map(runsHooks))).includes(true))
      throw new Error(
        `Git runs hooks in this project, and this device may not run scripts. Enable "${labelOf('allowScripts')}" in Settings → Remote control on the desktop.`,
      )
  }
  private async judge(name: JudgedCommand, payload: unknown): Promise<Needed> {
    const judge = this.judges[name] as (payload: unknown) => Needed | Promise<Needed>
    return await judge(payload)
  }

  /** Leaves out the assistant's threads for devices that may not use it, because they couldn't answer its questions. */
  private showThreads(summaries: readonly AiThreadSummary[]): AiThreadSummary[] {
    const shown = summaries.filter(one => !isOfAssistant(one) || this.isGranted('allowAppAiAssistant'))
    return this.isGranted('allowAiSessions') ? shown : shown.map(hideTalk)
  }
  /**
   * Removes secrets from an answer before a device gets it. What the device may change stays complete, because it would otherwise
   * save that without the secrets.
   */
  conceal(answer: unknown, name?: string): unknown {
    if (name === 'list_ai_thread_summaries') return this.showThreads(answer as AiThreadSummary[])
    if (this.isGranted('allowTerminals')) return answer
    if (name === 'list_activity' || name === 'list_pane_statuses')
      return (
        (answer as { key: string }[])
          .filter(({ key }) => !holdsCommand(key))
          // Commands that were typed into a shell are private, too.
          .map(item => ({ ...item, command: undefined, ending: undefined }))
      )
    const parts = [
      'projects' as const,
      ...(this.isGranted('allowProjectManagement') ? [] : (['dashboards', 'templates'] as const)),
      ...(this.isGranted('allowAutomationManagement') ? [] : (['automations'] as const)),
    ]
    return hideInRecords(answer, parts, this.backend.database.documents)
  }

  /** Returns an event in the form that a device may see. Undefined if it may not see the event at all. */
  translate<N extends EventName>(event: N, payload: EventPayload<N>): EventPayload<N> | undefined {
    const right: Right = EVENT_RIGHTS[event]
    if (right === 'desktop') return undefined
    const judge = this.eventJudges[event as keyof typeof this.eventJudges] as (given: unknown) => Needed
    if (this.missing(right === 'payload' ? judge(payload) : fixed(right)).length) return undefined
    if (event === 'app-data:changed') return this.conceal(payload) as EventPayload<N>
    if (event === 'scan:completed') {
      const { project } = payload as EventPayload<'scan:completed'>
      const { projects } = this.conceal({ projects: [project], automations: [] }) as AppDataChange
      return { project: projects[0] } as EventPayload<N>
    }
    if (event === 'ai-thread-summary:changed') {
      const [summary] = this.showThreads([(payload as EventPayload<'ai-thread-summary:changed'>).summary])
      return summary && ({ summary } as EventPayload<N>)
    }
    if (event !== 'settings:changed') return payload
    return hideFromDevices(payload as EventPayload<'settings:changed'>) as EventPayload<N>
  }
}

function fixed(right: Exclude<Right, 'desktop' | 'payload'>): Needed {
  if (right === 'read') return []
  if (right === 'git') return ['allowGitMutations']
  return typeof right === 'string' ? [right] : right
}
