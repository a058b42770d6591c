import type { Backend, Handlers } from '../service.ts'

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
  return {
    list_git_commit_message_drafts: read,
    update_git_commit_message_draft({ key, text, over }) {
      const { [key]: stands = '', ...others } = read()
      if (stands === text) return null
      if (stands !== over) return stands
      backend.database.documents.put(...PLACE, text ? { ...others, [key]: text } : others)
      backend.emit('git:commit-message-draft', { key, text })
      return null
    },
  } satisfies Handlers
}
