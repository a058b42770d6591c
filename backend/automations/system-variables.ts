import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { SystemVariableSchema } from '@shared/contract/automations.ts'
import type { Project } from '@shared/contract/workspace.ts'

const field = (
  name: string,
  type: string,
  description: string,
  children: SystemVariableSchema[] = [],
): SystemVariableSchema => ({ name, type, description, children })

const PROJECT = [
  field('id', 'string', 'The id of the project'),
  field('name', 'string', 'The name of the project'),
  field('path', 'string', 'The folder of the project'),
  field('scripts', 'list', 'Its scripts, each with id and label'),
  field('aiThreads', 'list', 'Its conversations, each with id, title, status and busy'),
]
export const SYSTEM_VARIABLES: readonly SystemVariableSchema[] = [
  field('currentProject', 'object', 'The project of the automation', PROJECT),
  field('projects', 'list', 'All projects'),
  field('automation', 'object', 'The automation that runs', [
    field('id', 'string', 'The id of the automation'),
    field('name', 'string', 'The name of the automation'),
  ]),
  field('run', 'object', 'This run', [
    field('id', 'string', 'The id of the run'),
    field('startedAt', 'string', 'When the run began'),
  ]),
  field('now', 'string', 'This moment'),
  field('env', 'object', 'The environment of the application'),
]

export function readSystemVariables(
  projects: readonly Project[],
  threads: readonly AiThreadSummary[],
  projectId: string,
): Record<string, unknown> {
  const all = projects.map(({ id, name, path, scriptGroups }) => ({
    id,
    name,
    path,
    scripts: scriptGroups.flatMap(({ scripts }) =>
      scripts.map(script => ({ id: script.id, label: script.label })),
    ),
    aiThreads: threads
      .filter(({ archived, cwd, projectRootPath }) => (projectRootPath ?? cwd) === path && !archived)
      .map(thread => ({
        id: thread.threadId,
        title: thread.generatedTitle ?? thread.title,
        status: thread.busy ? 'busy' : thread.pending.length ? 'waiting' : 'idle',
        busy: thread.busy,
      })),
  }))
  return { projects: all, currentProject: all.find(({ id }) => id === projectId) ?? null }
}
