/*
 * Has an AI agent write a commit message for a project's folder or one of its worktrees, and can
 * start that agent ahead of time. Generating takes three steps: the backend prepares the request,
 * the agent replies with JSON, and the backend normalizes the message found in it. The warm-up
 * spreads the same `REQUEST` constant as the real request, so both agree on the key, system prompt
 * and schema. Without a backend, neither method does anything.
 */
import { markRaw } from 'vue'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import {
  type EphemeralAiRequest,
  ephemeralReplyInstruction,
  prewarmEphemeralAiRequest,
  runEphemeralAiRequest,
} from '../ai/prompts/one-shot-requests.ts'
import type { GitStoreContext } from './git-store-context.ts'

/**
 * The agent gets five minutes. The pattern accepts "fix(git): keep tags", but not "Fixed tags",
 * which lacks the type and colon.
 */
const REQUEST = {
  label: 'commit-message-gen',
  threadPrefix: 'commit-message-gen',
  warmupKey: 'git-commit-message',
  purpose: 'Commit message generation',
  timeoutMs: 300_000,
  systemPrompt: `${ephemeralReplyInstruction}\n\nYou are generating an editable Git commit message. Produce only the requested structured response. Do not narrate what you are doing, do not mention reading files, and do not copy diff truncation markers.`,
  responseSchema: {
    type: 'object',
    additionalProperties: false,
    required: ['message'],
    properties: {
      message: {
        type: 'string',
        minLength: 1,
        maxLength: 1600,
        pattern:
          '^(feat|fix|refactor|test|docs|chore|build|ci|perf|style)(\\([^()\\r\\n]+\\))?!?: [^\\r\\n][\\s\\S]*',
      },
    },
  },
} as const satisfies Partial<EphemeralAiRequest>

interface Generation extends InWorktree {
  /** Stops the agent, and rejects the request. */
  signal: AbortSignal
}
interface InWorktree {
  /** Folder of the worktree that has the changes. If missing, the project's own folder. */
  cwd?: string
}
export interface GitCommitMessages {
  /** Has an AI agent write a commit message. Resolves with null if there are no changes. Rejects on failure. */
  generateGitCommitMessage: (projectId: string, options: Generation) => Promise<string | null>
  /** Starts the AI agent before the message is requested, so that it answers sooner. Never rejects. */
  prewarmGitCommitMessage: (projectId: string, options?: InWorktree) => Promise<void>
}

/**
 * Broken JSON, a bare `null` and `{"message": 5}` all end in the same TypeError.
 */
function parseMessage(reply: string): string {
  let answer: unknown
  try {
    answer = JSON.parse(reply)
  } catch {
    answer = null
  }
  const message = (answer as { message?: unknown } | null)?.message
  if (typeof message !== 'string')
    throw new TypeError('Commit message generation returned an invalid response payload')
  return message
}

export function createGitCommitMessages({ state, store }: GitStoreContext): GitCommitMessages {
  return {
    async generateGitCommitMessage(projectId, { cwd, signal }) {
      if (!hasBackend()) return null
      const place = { projectId, cwd: cwd ?? null }
      const prepared = await invokeBackend('prepare_git_commit_message_generation', place)
      if (!prepared) return null
      // The trailer is kept out of the agent's request and handed to the backend at the end. What
      // remains in `target` is spread into the request.
      const { trailer, snapshot, ...target } = prepared
      // `worktrees` holds one snapshot per project, for its own folder. A snapshot of a linked
      // worktree must not replace it.
      if (store.getProjectById(projectId)?.path === target.cwd)
        state.git.worktrees[projectId] = markRaw(snapshot)
      // The signal reaches only this step, so an abort doesn't interrupt the backend calls before
      // and after it.
      const raw = parseMessage(await runEphemeralAiRequest({ ...REQUEST, ...target, signal }))
      return await invokeBackend('normalize_generated_git_commit_message', { raw, trailer })
    },
    async prewarmGitCommitMessage(projectId, { cwd } = {}) {
      if (!hasBackend()) return
      try {
        const place = { projectId, cwd: cwd ?? null }
        const target = await invokeBackend('get_git_commit_message_generation_target', place)
        if (target) await prewarmEphemeralAiRequest({ ...REQUEST, ...target, prompt: '' })
      } catch (error) {
        // A failure is only logged, because generating a message doesn't depend on the warm-up.
        console.warn('[git] commit-message prewarm failed:', error)
      }
    },
  }
}
