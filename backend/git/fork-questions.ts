import { randomUUID } from 'node:crypto'
import type { ActivityItem } from '@shared/contract/app.ts'
import type { OpenForkQuestion } from '@shared/contract/git.ts'
import { isPathInside } from '@shared/paths.ts'
import type { Backend, Service } from '../service.ts'
import { gitClient } from './git-client.ts'
import { askAboutFiles, askAboutForksBy, type ForkQuestion } from './trust.ts'

/** The folder in which a program or an agent works. */
const folderOf = ({ binding, cwd }: ActivityItem) => (binding && 'cwd' in binding && binding.cwd) || cwd

/** Shows the questions about files of forks on all pages. Only the desktop window can answer them. */
export function createForkQuestions(
  { emit }: Pick<Backend, 'emit'>,
  listActivity: () => ActivityItem[],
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
    const isAtWork = (item: ActivityItem) => item.live && isPathInside(folderOf(item) ?? '', folder)
    // Files that are only checked out run nothing by themselves.
    if (start !== undefined && !runsHooks && !listActivity().some(isAtWork)) return null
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
