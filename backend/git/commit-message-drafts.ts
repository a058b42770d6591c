import type { Backend, Handlers } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'

type Drafts = Readonly<Record<string, string>>
const PLACE = ['git', 'commit-message-drafts'] as const

/** The messages for next commits: a person begins one on the phone and ends it at the desk. */
export function createCommitMessageDrafts(backend: Pick<Backend, 'database' | 'emit'>) {
  function read(): Drafts {
    const { documents } = backend.database
    const shared = documents.get<Drafts>(...PLACE)
    if (shared) return shared
    // Each page had its own before.
    const pages = documents.list<{ gitCommitMessageDrafts?: Drafts }>('ui')
    return Object.assign({}, ...pages.map(page => page.gitCommitMessageDrafts).reverse())
  }
  const handlers = {
    list_git_commit_message_drafts: read,
    update_git_commit_message_draft: ({ key, text, over }: Record<'key' | 'text' | 'over', string>) => {
      const { [key]: stands = '', ...others } = read()
      if (stands === text) return null
      if (stands !== over) return stands
      backend.database.documents.put(...PLACE, text ? { ...others, [key]: text } : others)
      backend.emit('git:commit-message-draft', { key, text })
      return null
    },
  } satisfies Handlers
  return {
    handlers,
    /** The page that had it committed may hear of that much later, or never. */
    settle: (cwd: string, message: string): void => {
      const keys = listProjects(backend.database.documents).flatMap(({ id, path }) =>
        path === cwd ? [id, `${id}:${cwd}`] : `${id}:${cwd}`,
      )
      for (const [key, text] of Object.entries(read()))
        if (keys.includes(key) && text.trim() === message.trim())
          handlers.update_git_commit_message_draft({ key, text: '', over: text })
    },
  }
}
