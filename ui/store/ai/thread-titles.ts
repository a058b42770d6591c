import type { AiSession } from '@shared/ai/session-records.ts'
import { isSameFolder } from '@shared/paths.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { runEphemeralAiRequest } from './prompts/one-shot-requests.ts'

/** Gives a thread's new worktree the name of the thread, unless the user has already named it. */
async function nameWorktree({ data, git }: AppState, cwd: string, name: string): Promise<void> {
  for (const { id, path: projectCwd } of data.projects) {
    const worktrees = git.linkedWorktrees[id] ?? []
    const own = worktrees.find(({ awaitingName, path }) => awaitingName && isSameFolder(path, cwd))
    if (!own) continue
    const request = { projectCwd, worktreePath: own.path, name, onlyIfUnnamed: true }
    const named = await invokeBackend('set_git_worktree_name', request)
    if (named)
      git.linkedWorktrees[id] = (git.linkedWorktrees[id] ?? []).map(other =>
        other.path === named.path ? named : other,
      )
    return
  }
}

/** Has an agent create a short title from the thread's first prompt. Never rejects, because a thread works without a title. */
export const generateAiThreadTitle =
  (state: AppState) =>
  async ({ threadId, cwd }: AiSession, userPrompt: string): Promise<void> => {
    if (!threadId) return
    let title: string | null
    try {
      const prepared = await invokeBackend('prepare_ai_title_generation', { cwd, userPrompt })
      if (!prepared) return
      const raw = await runEphemeralAiRequest({ ...prepared, isAgreed: true })
      title = await invokeBackend('normalize_generated_ai_title', { raw })
      // If the thread has a title by now, for example from the user, that one stays.
      if (!title || state.aiThreadSummaries[threadId]?.generatedTitle?.trim()) return
      await invokeBackend('set_ai_session_generated_title', { threadId, title })
    } catch (error) {
      console.warn('[ai-title] generation failed:', error)
      return
    }
    await nameWorktree(state, cwd, title).catch((error: unknown) =>
      console.warn('[env-naming] worktree naming failed:', error),
    )
  }
