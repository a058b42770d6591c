/*
 * Checks that secrets are found by the names beside them, replaced by ••• and, in automations, put
 * back later. The listing functions yield named values, `SecretFilter` hides them in a text, and
 * `restoreHiddenTexts` fills the marks in an edited graph from the stored one.
 */
import type { AutomationGraph } from '@shared/automations/records.ts'
import { restoreHiddenTexts } from '@shared/automations/hidden-texts.ts'
import type { GlobalVariable } from '@shared/settings/agent-settings.ts'
import { expect, it } from 'vitest'
import { SecretFilter } from '../hide-secrets.ts'
import { listGraphSecrets, listSettingSecrets } from './setting-secrets.ts'

const graphOf = (...datas: object[]) =>
  ({
    nodes: datas.map((data, at) => ({
      id: `n${at}`,
      type: 'httpRequestAction',
      position: { x: 0, y: 0 },
      data,
    })),
    edges: [],
    viewport: null,
  }) as unknown as AutomationGraph

// The keys that lead to a value become its name, here `login github token`. A text that holds JSON
// is parsed first, which gives `login api_key`.
it.each([
  [{ github: { token: 'abcdefgh12', user: 'somebody' } }, 'abcdefgh12 somebody', '••• somebody'],
  ['{"api_key": "abcdefgh12"}', 'abcdefgh12', '•••'],
])('finds a secret within the global variable %j', (value, text, shown) => {
  const variable = { id: 'v', name: 'login', description: '', value } as GlobalVariable
  expect(new SecretFilter(listSettingSecrets({ globalVariables: [variable] })).clean(text)).toBe(shown)
})

// The last two rows only refer to variables. `isWritten` drops them, so their text has to stay
// unchanged.
it.each([
  [{ headers: '{ "Authorization": "Bearer abcdefgh12" }' }, '{ "Authorization": "Bearer •••" }'],
  [{ command: 'curl -H "X-Api-Key: abcdefgh12" https://x.test' }, 'curl -H "X-Api-Key: •••" https://x.test'],
  [{ command: 'API_TOKEN=abcdefgh12 deploy --now' }, 'API_TOKEN=••• deploy --now'],
  [{ command: 'deploy --password abcdefgh12' }, 'deploy --password •••'],
  [{ url: 'https://x.test/a?key=abcdefgh12&page=2' }, 'https://x.test/a?key=•••&page=2'],
  [{ headers: '{ "Authorization": "Bearer {{ token }}" }' }, '{ "Authorization": "Bearer {{ token }}" }'],
  [{ command: 'deploy --token $DEPLOY_TOKEN' }, 'deploy --token $DEPLOY_TOKEN'],
])('hides what %j holds, and puts it back', (data, shown) => {
  const graph = graphOf(data)
  const filter = new SecretFilter(listGraphSecrets(graph))
  expect(filter.clean(Object.values(data)[0]!)).toBe(shown)
  const told = JSON.parse(filter.clean(JSON.stringify(graph))) as AutomationGraph
  expect(restoreHiddenTexts(told, graph)).toEqual(graph)
})

it('restores a secret only in its own field, with the same address', () => {
  const data = { label: 'Call', url: 'https://x.test', headers: '{"token": "abcdefgh12"}' }
  const headers = '{"token": "•••"}'
  const restore = (...datas: object[]) => restoreHiddenTexts(graphOf(...datas), graphOf(data))
  expect(restore({ ...data, headers, body: 'new' }).nodes[0]!.data).toEqual({ ...data, body: 'new' })
  // Each of these has to fail: the address differs, the mark stands in a field that had no secret,
  // or the text around it has changed.
  for (const other of [
    { ...data, headers, url: 'https://evil.test' },
    { ...data, body: '•••' },
    { ...data, headers: '{"token": "•••", "more": 1}' },
  ])
    expect(() => restore(other)).toThrow('entered by the person')
  // The second node gets the id `n1`, which the stored graph lacks, so its mark has no counterpart
  // there.
  expect(() => restore(data, { ...data, headers })).toThrow('entered by the person')
})
