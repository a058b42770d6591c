/*
 * Resolves the loose names in an agent's monitor request to the ids that events carry, and rejects
 * requests that can't work. The calling thread decides the project and folder in which names are
 * looked up. Candidates come from open terminals, stored scripts and automations, and the task
 * list, and one shared lookup picks among them. The functions for backend calls and open terminals
 * arrive after construction, so they must be connected before tasks or terminals are looked up.
 */
import type { MonitorSource } from '@shared/ai/monitors.ts'
import type { ActivityItem } from '@shared/contract/app.ts'
import { isPathInside } from '@shared/paths.ts'
import { PULL_REQUEST_HAPPENINGS } from '@shared/pull-requests/polling.ts'
import { envScopedKey, worktreeEnvId } from '@shared/project-envs.ts'
import type { Backend, Invoke } from '../../service.ts'
import { readSettings } from '../../settings/settings-service.ts'
import { listProjects, readPart } from '../../workspace/app-data.ts'
import type { Threads } from '../threads.ts'
import { findOtherThread } from '../tools/thread-tools.ts'

/**
 * Limits how many known names an error lists.
 */
const MAX_LISTED = 30
interface Named {
  id: string
  name: string
}

/**
 * Compiles the text with the same flags as the later search, so a broken pattern is reported while
 * the agent can still correct it.
 */
function isPattern(text: string): boolean {
  try {
    return new RegExp(text, 'im') instanceof RegExp
  } catch {
    return false
  }
}
/**
 * Finds what an agent wants to monitor, by its id or name. If there is no match, the error lists the known names, so that the
 * agent can correct itself.
 */
function pick(what: string, wanted: string, known: readonly Named[]): string {
  const isCalled = ({ name }: Named) => name.toLowerCase() === wanted.toLowerCase()
  // An id goes before a name across the whole list, so something that is named like another's id
  // can't hide it. Names are compared without case, and the first match is taken.
  const found = known.find(({ id }) => id === wanted) ?? known.find(isCalled)
  if (found) return found.id
  // Equal names are listed once. If nothing is known, the error ends after the wanted name.
  const names = [...new Set(known.map(({ name }) => name))].slice(0, MAX_LISTED).join(', ')
  throw new Error(`This project has no ${what} "${wanted}"${names && `, but: ${names}`}.`)
}

/** Translates the names that an agent uses in its monitors to ids. Only finds what belongs to the agent's own project. */
export class MonitorTargets {
  private invoke: Invoke | undefined
  /**
   * Until it is connected, no terminal counts as open.
   */
  private listTerminals: () => ActivityItem[] = () => []

  constructor(
    private readonly threads: Threads,
    private readonly backend: Backend,
  ) {}
  follow(invoke: Invoke, listTerminals: () => ActivityItem[]): void {
    this.invoke = invoke
    this.listTerminals = listTerminals
  }

  projectOf(callerId: string): string | null {
    return this.threads.findProjectId(callerId) ?? null
  }
  async find(callerId: string, source: MonitorSource): Promise<MonitorSource> {
    const projectId = this.projectOf(callerId)
    switch (source.type) {
      case 'time':
        return source
      case 'process':
        // Without a kind, the monitor waits for the end of the process, with or without failure.
        return {
          ...source,
          kind: source.kind || 'exited',
          paneKey: this.findTerminal(callerId, source.paneKey),
        }
      case 'output':
        if (!source.pattern) throw new Error('Say with "pattern" what to look for.')
        if (!isPattern(source.pattern)) throw new Error('"pattern" is no valid regular expression.')
        return { ...source, paneKey: this.findTerminal(callerId, source.paneKey) }
      case 'task': {
        // A task is optional. Without one, the monitor covers the whole project, so the project is
        // required.
        const taskId = source.taskId && (await this.findTask(projectId, source.taskId))
        if (!projectId) throw new Error('This thread belongs to no project.')
        return { ...source, taskId, projectId, kind: source.kind || 'statusChanged' }
      }
      case 'automation': {
        const { documents } = this.backend.database
        // Only automations of the caller's project can be picked, so the name of another project's
        // leads to an error that lists the own ones.
        const own = readPart(documents, 'automations').filter(known => known.projectId === projectId)
        const automationId = pick('automation', source.automationId ?? '', own)
        return { ...source, automationId, kind: source.kind || 'finished' }
      }
      case 'pullRequest': {
        const kinds: readonly string[] = PULL_REQUEST_HAPPENINGS
        if (!kinds.includes(source.kind)) throw new Error(`Say with "kind" one of ${kinds.join(', ')}.`)
        // With an interval of 0 the polling is off, and the monitor would wait in vain, so the
        // agent is told at once.
        if (readSettings(this.backend.database.documents).pullRequestPollIntervalMinutes === 0)
          throw new Error('The person has switched off the regular look at pull requests.')
        const project = listProjects(this.backend.database.documents).find(({ id }) => id === projectId)
        // A number is unique only within a repository, so the repository of the project's folder
        // is looked up for it. Without a number, nothing is added to the source.
        const repo =
          source.number && project && (await this.invoke?.('resolve_forge_repo', { cwd: project.path }))
        return { ...source, ...repo }
      }
      default:
        // The remaining sources carry a thread id already. The result of this call isn't used, and
        // the source is returned as it is.
        findOtherThread(this.threads, callerId, source.threadId)
        return source
    }
  }

  /**
   * Returns the question to the person if an agent wants lines from one of their terminals. What they print there may be secret,
   * unlike the output of a script.
   */
  questionFor(callerId: string, source: MonitorSource): string | undefined {
    if (source.type !== 'output') return undefined
    // Resolves the name again, because the source may still hold what the agent wrote instead of a
    // key.
    const key = this.findTerminal(callerId, source.paneKey)
    const terminal = this.listTerminals().find(item => item.key === key && item.kind !== 'script')
    return terminal && `Read lines with “${source.pattern}” in the terminal “${terminal.label}”`
  }
  private findTerminal(callerId: string, wanted: string): string {
    const { cwd, projectRootPath } = this.threads.get(callerId).record.view
    // Only terminals whose folder lies inside the thread's own can be picked, which leaves out
    // those of other worktrees.
    const open = this.listTerminals()
      .filter(item => isPathInside(item.cwd ?? '', cwd))
      .map(({ key, label }) => ({ id: key, name: label }))
    // Also lists scripts that don't run, because an agent may set a monitor before it starts the script.
    const projectId = this.threads.findProjectId(callerId)
    const project = listProjects(this.backend.database.documents).find(({ id }) => id === projectId)
    // A script's key depends on where it runs. A thread in the project's main folder uses the
    // plain environment, and one in a worktree uses that worktree's id.
    const envId = !projectRootPath || cwd === projectRootPath ? null : worktreeEnvId(cwd)
    const scripts = (project?.scriptGroups ?? []).flatMap(group =>
      group.scripts.map(({ id, label }) => ({ id: envScopedKey(`script:${id}`, envId), name: label })),
    )
    // Open terminals come first, so they win over a script with the same name.
    return pick('script or terminal', wanted, [...open, ...scripts])
  }
  private async findTask(projectId: string | null, wanted: string): Promise<string> {
    const tasks = projectId ? await this.invoke!('list_tasks', { projectId }) : []
    // Tasks are matched by number instead of title, so the error lists numbers too.
    const known = tasks.map(({ id, number }) => ({ id, name: `#${number}` }))
    // Both "12" and "#12" find task 12, because bare digits get the sign that the names have.
    return pick('task', /^\d+$/.test(wanted) ? `#${wanted}` : wanted, known)
  }
}
