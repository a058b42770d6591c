import { randomUUID } from 'node:crypto'
import type { OpenForkQuestion } from '@shared/contract/git.ts'
import type { Backend, Service } from '../service.ts'
import { gitClient } from './git-client.ts'
import { askAboutFiles, askAboutForksBy, type ForkQuestion } from './trust.ts'

/** Shows the questions about files of forks on all pages. Only the desktop window can answer them. */
export function createForkQuestions(
  { emit }: Pick<Backend, 'emit'>,
  isAtWorkIn: (folder: string) => boolean,
): Service {
  const open = new Map<string, OpenForkQuestion & { answer: (isTrusted: boolean) => void }>()
  const list = () => [...open.values()].map(({ fork, id }) => ({ fork, id }))
  const tell = () => emit('git:fork-questions', { questions: list() })
  let isClosing = false
  askAboutForksBy(async ({ fork }) => {
    if (isClosing) return false
    const id = randomUUID()
    const answered = new Promise<boolean>(answer => open.set(id, { answer, fork, id }))
    tell()
    return await answered
  })
  gitClient.onQuestion = async question => {
    const { folder, runsHooks, start } = question as ForkQuestion
    // Files that are only checked out run nothing by themselves.
    if (start !== undefined && !runsHooks && !isAtWorkIn(folder)) return null
    return await askAboutFiles(folder, start)
  }
  return {
    handlers: {
      list_fork_questions: list,
      answer_fork_question({ id, isTrusted }) {
        open.get(id)?.answer(isTrusted)
        open.delete(id)
        tell()
        return null
      },
    },
    // All that waits for an answer would keep Orvo from ending.
    close() {
      isClosing = true
      for (const { answer } of open.values()) answer(false)
    },
  }
}
