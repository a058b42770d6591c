import type { systemNodes } from '@shared/automations/nodes/system.ts'
import { commitPlace } from '@shared/remote-places.ts'
import { filledProse, folderOf, type StepsOf } from '../run-context.ts'

type GitOperation = StepsOf<typeof systemNodes>['gitOperationAction']
type Context = Parameters<GitOperation>[0]

/** Refuses merges with conflicts. Nobody would resolve them, while an agent or the next step works in the folder. */
const unattended = { news: 'merged' } as const
async function run(context: Context, cwd: string): Promise<void> {
  const { invoke, node } = context
  switch (node.data.operation) {
    case 'push':
      await invoke('push_git_repository', { cwd, limit: 1 })
      break
    case 'pull':
      await invoke('pull_git_repository', { cwd, limit: 1, ...unattended })
      break
    case 'sync':
      await invoke('sync_git_repository', { cwd, limit: 1, ...unattended })
      break
    case 'fetch':
      await invoke('fetch_git_repository', { cwd, limit: 1 })
      break
    case 'stageAll':
      await invoke('stage_all_git_changes', { cwd })
      break
    default: {
      const message = filledProse(context, 'message')
      if (!message.trim()) throw new Error('There is no commit message.')
      const autoStageAll = node.data.autoStageAll !== false
      await invoke('commit_git_changes', { cwd, message, noVerify: false, autoStageAll })
    }
  }
}

const STOP_MS = 200
export const gitOperation: GitOperation = async context => {
  const { invoke, onKill } = context
  const cwd = folderOf(context)
  let timer: NodeJS.Timeout | undefined
  const stop = () => {
    for (const place of [cwd, commitPlace(cwd)]) void invoke('stop_git_remote', { place }).catch(() => {})
  }
  onKill(() => {
    stop()
    // Repeated until git has answered, because it may begin only after the first time: it waits for others in the same folder.
    timer ??= setInterval(stop, STOP_MS).unref()
  })
  try {
    return await run(context, cwd)
  } finally {
    clearInterval(timer)
  }
}
