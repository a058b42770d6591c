import type { GitTag } from '@shared/contract/git.ts'
import { listTags } from './refs.ts'
import { findMainRemote, NETWORK } from './remote-names.ts'
import { findCommit, requireCommit, requireRepository } from './repository.ts'
import { GitError, reword } from './git-error.ts'
import { runGit } from './run-git.ts'

interface OneTag {
  cwd: string
  name: string
}
type Tags = Promise<GitTag[]>

async function requireTag(root: string, name: string): Promise<string> {
  const ref = `refs/tags/${name}`
  const isKnown = (await runGit(root, ['for-each-ref', '--format=%(refname)', ref])).trim() === ref
  if (!isKnown) throw new GitError(`There is no tag ${name}.`)
  return ref
}

/** Creates a tag. With a message it becomes an annotated tag, which has an author and a date. */
export async function createTag(request: OneTag & { sha: string; message: string | null }): Tags {
  const { root } = await requireRepository(request.cwd)
  const { name, message } = request
  const isValid = await runGit(root, ['check-ref-format', `refs/tags/${name}`]).then(
    () => !name.startsWith('-'),
    () => false,
  )
  if (!isValid) throw new GitError(`“${name}” can't be the name of a tag.`)
  if (await findCommit(root, `refs/tags/${name}`)) throw new GitError(`There is a tag ${name} already.`)
  const sha = await requireCommit(root, request.sha)
  await runGit(
    root,
    ['tag', ...(message ? ['--annotate', '--cleanup=whitespace', '--file=-'] : []), '--', name, sha],
    {
      input: message ?? '',
    },
  ).catch((error: GitError) => {
    const isSigned = !message && error.output.includes('no tag message')
    throw isSigned
      ? reword(error, 'Your git settings sign all tags, and a signed tag needs a message.')
      : error
  })
  return await listTags(request)
}
export async function deleteTag(request: OneTag): Tags {
  const { root } = await requireRepository(request.cwd)
  await requireTag(root, request.name)
  await runGit(root, ['tag', '--delete', '--', request.name])
  return await listTags(request)
}
export async function pushTag(request: OneTag): Tags {
  const { root } = await requireRepository(request.cwd)
  const ref = await requireTag(root, request.name)
  const remote = await findMainRemote(root)
  await runGit(root, ['push', '--quiet', remote, `${ref}:${ref}`], NETWORK).catch((error: GitError) => {
    throw error.output.includes('(already exists)')
      ? reword(
          error,
          `${remote} has another tag ${request.name} already. To replace it, delete it there first.`,
        )
      : error
  })
  return await listTags(request)
}
export async function deleteRemoteTag(request: OneTag): Tags {
  const { root } = await requireRepository(request.cwd)
  const remote = await findMainRemote(root)
  await runGit(root, ['push', '--quiet', remote, '--delete', `refs/tags/${request.name}`], NETWORK)
  return await listTags(request)
}
