import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { BackendClient } from '../support/backend-client.ts'
import { AzureDevOpsForge } from './azure-devops-forge.ts'
import { BitbucketForge } from './bitbucket-forge.ts'
import type { ForgeServer } from './forge-server.ts'
import { GiteaForge } from './gitea-forge.ts'
import { GiteeForge } from './gitee-forge.ts'
import { GitLabForge } from './gitlab-forge.ts'
import { SampleFolder } from './sample-repository.ts'

interface Started {
  forge: ForgeServer
  /** All comments of the pull request. */
  texts: () => string[]
}
const PEOPLE = ['ann', 'bob']
const PULL = { title: 'Say twenty in words', author: 'ann' }
const FORGES: Record<string, (root: string) => Promise<Started>> = {
  async gitlab(root) {
    const forge = await new GitLabForge(root).listen()
    for (const login of PEOPLE) forge.tokens.set(`token-of-${login}`, { login, scopes: ['api'] })
    const mr = await forge.openRequest(forge.addProject('acme/app', PEOPLE), { ...PULL, source: 'feature' })
    const notes = () => mr.discussions.flatMap(discussion => discussion.notes)
    return { forge, texts: () => notes().flatMap(({ body, system }) => (system ? [] : body)) }
  },
  async bitbucket(root) {
    const forge = await new BitbucketForge(root, 'acme/app', PEOPLE).listen()
    const pull = await forge.openPull({ ...PULL, head: 'feature' })
    return { forge, texts: () => pull.comments.map(({ raw }) => raw) }
  },
  async forgejo(root) {
    const forge = await new GiteaForge(root, 'acme/app', PEOPLE).listen()
    const pull = await forge.openPull({ ...PULL, head: 'feature', reviewers: [] })
    return { forge, texts: () => pull.reviews.flatMap(({ comments }) => comments.map(({ body }) => body)) }
  },
  async gitee(root) {
    const forge = await new GiteeForge(root, 'acme/app', PEOPLE).listen()
    const pull = await forge.openPull({ ...PULL, head: 'feature', assignees: new Map([['bob', false]]) })
    return { forge, texts: () => pull.comments.map(({ body }) => body) }
  },
  async 'azure-devops'(root) {
    const forge = new AzureDevOpsForge(root, { org: 'acme', project: 'shop', repo: 'app' }, PEOPLE)
    await forge.listen()
    const pull = await forge.openPull({ ...PULL, head: 'feature' })
    const comments = () => pull.threads.flatMap(thread => thread.comments)
    const shown = () => comments().filter(one => one.commentType === 'text' && !one.isDeleted)
    return { forge, texts: () => shown().map(({ content }) => content as string) }
  },
}

let end: (() => Promise<void>) | undefined
afterEach(() => end?.())
async function start(kind: string) {
  const sample = new SampleFolder()
  const path = kind === 'azure-devops' ? 'acme/shop/_git/app' : 'acme/app'
  sample.makeRepository(path)
  const { forge, texts } = await FORGES[kind]!(sample.root)
  const backend = new BackendClient(join(sample.root, 'profile'), { HOME: sample.root })
  end = async () => {
    await backend.end()
    forge.close()
    sample.remove()
    expect(forge.faults).toEqual([])
  }
  const input = { forge: kind, instance: forge.host, token: 'token-of-bob', username: 'acme' }
  const { checkId } = await backend.invoke('check_forge_account', { input })
  await backend.invoke('add_checked_forge_account', { checkId })
  const cwd = await sample.clone(forge.base.replace('//', '//x:token-of-bob@'), path, 'app')
  sample.git(
    'app',
    'remote',
    'set-url',
    'origin',
    `${forge.base}/${path}${path.includes('_git') ? '' : '.git'}`,
  )
  const repoFullName = path.replace('/_git', '')
  const of = { cwd, forge: kind, instance: forge.host, repoFullName, number: 1 }
  async function readHead(): Promise<string> {
    await backend.invoke('get_pull_request', { ...of, forceRefresh: true })
    return (await backend.invoke('get_pull_request_diff', { ...of, forceRefresh: true }))!.headSha
  }
  /** Pushes a commit that moves all lines down by one. */
  function pushLine(): void {
    const work = `work-${path.replaceAll('/', '-')}`
    sample.git(work, 'switch', '--quiet', 'feature')
    sample.write(work, 'app.txt', `line 0\n${sample.git(work, 'show', 'HEAD:app.txt')}\n`)
    sample.commit(work, 'Begin with nought')
    sample.git(work, 'push', '--quiet', join(sample.root, `${path}.git`), 'feature')
  }
  return { backend, forge, of, pushLine, readHead, texts }
}

test.each(['gitlab', 'bitbucket', 'forgejo', 'gitee'])(
  'at %s, a comment is refused after a push that the person has not seen, and approving again sends its comment once, at its line',
  async kind => {
    const { backend, of, pushLine, readHead, texts } = await start(kind)
    const shown = await readHead()
    pushLine()

    const comment = { path: 'app.txt', side: 'RIGHT' as const, line: 20, body: 'Why?' }
    const submit = (commitId: string, event: 'comment' | 'approve', body: string) => {
      const submission = { event, body: null, comments: [{ ...comment, line: 21, body }], commitId }
      return backend.invoke('submit_pull_request_review', { ...of, submission })
    }
    const single = backend.invoke('create_pull_request_review_comment', { ...of, commitId: shown, comment })
    await expect(single).rejects.toThrow('new commits that you may not have seen')
    await expect(submit(shown, 'comment', 'So?')).rejects.toThrow('new commits that you may not have seen')
    expect(texts()).toEqual([])

    const head = await readHead()
    await submit(head, 'approve', 'First')
    await submit(head, 'approve', 'Second')
    expect(texts()).toMatchObject([/First$/, /Second$/].map(end => expect.stringMatching(end)))
    const { threads } = (await backend.invoke('get_pull_request_review_threads', {
      ...of,
      forceRefresh: true,
    }))!
    expect(threads.filter(({ line }) => line !== 21)).toEqual([])
  },
)

const makeComments = (line: number, ...bodies: string[]) =>
  bodies.map(body => ({ path: 'app.txt', side: 'RIGHT' as const, line, body }))

test('at gitlab, where comments are drafts at first, a review whose second one gets no response is just sent again', async () => {
  const { backend, forge, of, readHead, texts } = await start('gitlab')
  const submission = {
    event: 'comment' as const,
    body: null,
    comments: makeComments(20, 'One', 'Two'),
    commitId: await readHead(),
  }
  const submit = () => backend.invoke('submit_pull_request_review', { ...of, submission })
  let posted = 0
  forge.interfere = ({ method, socket }, response) => {
    // The network is gone from then on.
    if (method === 'POST' && ++posted === 2) response.end = () => (socket.destroy(), response)
    else if (posted > 1) socket.destroy()
    return posted > 2 || (posted === 2 && method !== 'POST')
  }
  await expect(submit()).rejects.toThrow("can't be reached")
  forge.interfere = undefined
  await submit()
  expect(texts()).toEqual(['One', 'Two'])
  const mine = { headers: { Authorization: 'Bearer token-of-bob' } }
  const drafts = `${forge.base}/api/v4/projects/acme%2Fapp/merge_requests/1/draft_notes`
  expect(await (await fetch(drafts, mine)).json()).toEqual([])
})

test.each(['bitbucket', 'gitee', 'azure-devops'])(
  'at %s, a review whose second comment gets no response leaves nothing behind, and is sent again only after a question',
  async kind => {
    const { backend, forge, of, pushLine, readHead, texts } = await start(kind)
    const submit = async (event: 'comment' | 'approve', line: number, ...bodies: string[]) => {
      const comments = makeComments(line, ...bodies)
      const submission = { event, body: null, comments, commitId: await readHead() }
      return await backend.invoke('submit_pull_request_review', { ...of, submission })
    }
    let posted = 0
    forge.interfere = ({ method, socket }, response) => {
      // The forge does what it was asked, but its response is lost.
      if (method === 'POST' && ++posted === 2) response.end = () => (socket.destroy(), response)
      return false
    }
    await expect(submit('comment', 20, 'One', 'Two')).rejects.toThrow('may have done it')
    expect(texts()).toEqual([])
    // New commits, another verdict and one more comment don't make it a new review.
    pushLine()
    const again = () => submit('approve', 21, 'One', 'Two', 'Three')
    await expect(again()).rejects.toThrow('A part of this review was already sent')
    await again()
    expect(texts()).toMatchObject([/One$/, /Two$/, /Three$/].map(end => expect.stringMatching(end)))
  },
)

test('a review that a reloaded page still shows as unsent is sent with another verdict only after a question', async () => {
  const { backend, of, readHead, texts } = await start('gitlab')
  const submission = { body: 'Almost there', comments: makeComments(20, 'Why?'), commitId: await readHead() }
  const submit = (event: 'comment' | 'approve') =>
    backend.invoke('submit_pull_request_review', { ...of, submission: { ...submission, event } })
  // The page is reloaded before the response, so it keeps its texts.
  await submit('comment')
  await expect(submit('approve')).rejects.toThrow('A part of this review was already sent')
  expect(texts().toSorted()).toEqual(['Almost there', 'Why?'])
  await submit('approve')
  expect(texts()).toHaveLength(4)
})

test.each(['bitbucket', 'gitee', 'azure-devops'])(
  'at %s, a review that breaks off and can’t be taken back is sent again only after a question',
  async kind => {
    const { backend, forge, of, readHead, texts } = await start(kind)
    const comments = makeComments(20, 'One', 'Two')
    const submission = { event: 'comment' as const, body: null, comments, commitId: await readHead() }
    const submit = () => backend.invoke('submit_pull_request_review', { ...of, submission })
    let posted = 0
    forge.interfere = ({ method }, response) => {
      if (method === 'POST') posted++
      if (posted > 1) response.writeHead(429, { 'Retry-After': '0' }).end()
      return posted > 1
    }
    await expect(submit()).rejects.toThrow('A part of your review may have arrived')
    forge.interfere = undefined
    await expect(submit()).rejects.toThrow('This review was already sent')
    expect(texts()).toMatchObject([expect.stringMatching(/One$/)])
  },
)
