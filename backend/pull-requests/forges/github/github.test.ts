import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { createGitHub } from './github.ts'

test("a field that an older server doesn't know is left out of all later requests", async () => {
  const asked: string[] = []
  const pullRequest = {
    id: 'PR_1',
    number: 1,
    title: 'Old',
    state: 'OPEN',
    url: 'https://git.firm.test/acme/app/pull/1',
    updatedAt: '2026-01-01T00:00:00Z',
    createdAt: '2026-01-01T00:00:00Z',
    headRefOid: 'a'.repeat(40),
  }
  const server = createServer((request, response) => {
    let text = ''
    request.on('data', (chunk: Buffer) => (text += chunk.toString()))
    request.on('end', () => {
      const { query } = JSON.parse(text) as { query: string }
      asked.push(query)
      const unknown = ['isInMergeQueue', 'isMergeQueueEnabled'].filter(field => query.includes(field))
      const errors = unknown.map(fieldName => ({
        message: `Field '${fieldName}' doesn't exist on type 'PullRequest'`,
        extensions: { code: 'undefinedField', typeName: 'PullRequest', fieldName },
      }))
      response.end(JSON.stringify(errors.length ? { errors } : { data: { repository: { pullRequest } } }))
    })
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  try {
    const instance = `127.0.0.1:${(server.address() as AddressInfo).port}`
    const forge = createGitHub({ forge: 'github', instance }, 'token')
    for (const number of [1, 2]) {
      const { detail, rights } = await forge.readFacts('acme/app', number)
      expect(detail).toMatchObject({ summary: { title: 'Old', labels: [] }, assignees: [], mergeable: null })
      expect(rights.mergeQueue).toBe(false)
    }
    expect(asked).toHaveLength(3)
  } finally {
    server.close()
  }
})
