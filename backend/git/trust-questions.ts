import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import type { OpenTrustQuestion } from '@shared/contract/git.ts'
import { KnownError } from '@shared/errors.ts'
import { isAnswering, whenAnswering } from '../answering-folders.ts'
import type { Backend, Service } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { findNearest } from '../workspace/project-around.ts'
import { gitClient } from './git-client.ts'
import {
  askAboutFiles,
  askAboutFilesBy,
  isAnsweredFor,
  type TrustQuestion,
  trustRepository,
} from './trust.ts'

interface Open extends OpenTrustQuestion {
  folder: string
  otherFolders: string[]
  answer: (isTrusted: boolean) => void
  fail: (error: Error) => void
}

const ENDS = () => new KnownError('Nothing was started, because Orvo ends.', 'stopped')

/** Shows the questions about files of others on all pages. Only the desktop window can answer them. */
export function createTrustQuestions(
  backend: Pick<Backend, 'database' | 'emit'>,
  {
    isAtWorkIn,
    noteTrusted,
  }: {
    isAtWorkIn: (folder: string) => boolean
    /** Called after a repository was trusted. Only from then on, its forge can be asked for what waits for the person. */
    noteTrusted: () => void
  },
): Service {
  const open = new Map<string, Open>()
  const list = () =>
    [...open.values()].map(({ fork, id, name, others, servers }) => ({ fork, id, name, others, servers }))
  const tell = () => backend.emit('git:trust-questions', { questions: list() })
  const projects = () => listProjects(backend.database.documents)
  const findProject = (folder: string) => findNearest(projects(), folder)
  let isClosing = false
  function settle(id: string, isTrusted: boolean): void {
    open.get(id)?.answer(isTrusted)
    open.delete(id)
  }
  /** Trusts repositories and projects, and answers the open questions about them. */
  function trust(folders: readonly string[]): void {
    for (const cwd of folders) {
      trustRepository(cwd)
      backend.emit('git:worktree-changed', { cwd, refsChanged: true })
    }
    for (const { folder, fork, id, servers } of open.values())
      if (fork === null && !servers.length && isAnsweredFor(folder)) settle(id, true)
    noteTrusted()
  }
  async function ask({ folder, fork, servers = [] }: TrustQuestion): Promise<boolean> {
    if (isClosing) throw ENDS()
    const id = randomUUID()
    const { name, path } = findProject(folder) ?? { name: basename(folder), path: folder }
    const isOpen = (project: { path: string }) =>
      project.path !== path && isAnswering(project.path) && !isAnsweredFor(project.path)
    const others = fork === null && !servers.length ? projects().filter(isOpen) : []
    const answered = new Promise<boolean>((answer, fail) => {
      const question = { id, fork, name, servers, others: others.map(other => other.name) }
      open.set(id, { ...question, folder, otherFolders: others.map(other => other.path), answer, fail })
    })
    tell()
    return await answered
  }
  askAboutFilesBy(ask, folder => findProject(folder)?.path)
  gitClient.onQuestion = async question => {
    const { folder, runsHooks, start } = question as TrustQuestion
    // Files that are only checked out run nothing by themselves.
    if (start !== undefined && !runsHooks && !isAtWorkIn(folder)) return null
    return await askAboutFiles(folder, start)
  }
  return {
    handlers: {
      async trust_git_repository({ cwd }) {
        await whenAnswering(cwd)
        trust([cwd])
        tell()
        return null
      },
      list_trust_questions: list,
      answer_trust_question({ id, isTrusted, withOthers }) {
        const question = open.get(id)
        if (question?.fork === null && !question.servers.length && isTrusted)
          trust([question.folder, ...(withOthers ? question.otherFolders : [])])
        settle(id, isTrusted)
        tell()
        return null
      },
    },
    // Programs that wait for an answer would keep Orvo from ending.
    close() {
      isClosing = true
      // Each question fails, because a refusal would be stored as the person's own.
      for (const { fail } of open.values()) fail(ENDS())
    },
  }
}
