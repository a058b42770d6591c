import { randomUUID } from 'node:crypto'
import type { OpenForkQuestion } from '@shared/contract/git.ts'
import type { Backend, Service } from '../service.ts'
import { gitClient } from './git-client.ts'
import { askAboutForksBy, requireTrustedFiles } from './trust.ts'

/** Shows the questions about files of forks on all pages. Only the desktop window can answer them. */
export function createForkQuestions({ emit }: Pick<Backend, 'emit'>): Service {
  const open = new Map<string, OpenForkQuestion & { answer: (isTrusted: boolean) => void }>()
  const list = () => [...open.values()].map(({ fork, id }) => ({ fork, id }))
  const tell = () => emit('git:fork-questions', { questions: list() })
  askAboutForksBy(async ({ fork }) => {
    const id = randomUUID()
    const answered = new Promise<boolean>(answer => open.set(id, { answer, fork, id }))
    tell()
    return await answered
  })
  gitClient.onQuestion = folder =>
    requireTrustedFiles(folder).then(
      () => true,
      () => false,
    )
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
  }
}
