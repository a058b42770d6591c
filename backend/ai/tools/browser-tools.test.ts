import { mkdirSync, mkdtempSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { createBrowserTools } from './browser-tools.ts'
import type { ClientToolCalls } from './client-tool-calls.ts'

const folder = join(mkdtempSync(join(tmpdir(), 'browser-tools-')), 'shop')
mkdirSync(folder)
symlinkSync('/etc', join(folder, 'link'))
const urlOf = (path: string) => pathToFileURL(path).href

test.each([
  ['a page of the web', 'https://shop.dev/', null, []],
  ['a file of the thread', urlOf(join(folder, 'index.html')), null, []],
  ['any other file', ' FILE:///etc/passwd', null, ['/etc/passwd']],
  ['a file behind a link', urlOf(join(folder, 'link/passwd')), null, [join(folder, 'link/passwd')]],
  ['a page that has led to a file', 'https://shop.dev/', 'file:///etc/passwd', ['/etc/passwd']],
])(
  'an agent that may use the browser is asked about %s only if it is a file outside of its folder',
  async (_, url, led, files) => {
    const calls = { call: async () => ({ success: true, output: { url: led ?? url } }) }
    const asked: string[] = []
    const ask = async (_thread: string, title: string) => asked.push(title) === 1
    const tools = createBrowserTools(
      calls as unknown as ClientToolCalls,
      () => false,
      () => false,
      ask,
      () => folder,
    )
    const navigate = () => tools.find(({ name }) => name === 'browser_navigate')!.run('thread', { url })
    const [{ status }] = await Promise.allSettled([navigate()])
    expect(status).toBe(files.length ? 'rejected' : 'fulfilled')
    expect(asked).toEqual(['Use the browser panes', ...files.map(path => `Read ${path} in the browser`)])
  },
)

test('an agent is asked by name about each page that it has not opened itself', async () => {
  const page = (id: string) => ({
    browser_id: id,
    title: `Shop ${id}`,
    url: 'http://localhost:3000/',
    is_yours: false,
  })
  const output = (name: string) =>
    name === 'browser_list' ? { browsers: ['own', 'a', 'b'].map(page) } : { browser_id: 'own' }
  const calls = {
    call: async (_: string, { name }: { name: string }) => ({ success: true, output: output(name) }),
  }
  const asked: string[] = []
  const tools = createBrowserTools(
    calls as unknown as ClientToolCalls,
    () => false,
    () => false,
    async (_thread, title) => {
      asked.push(title)
      return !title.includes('Shop b')
    },
    () => folder,
  )
  const run = async (name: string, input: Record<string, unknown>) =>
    tools.find(tool => tool.name === name)!.run('thread', input)
  await run('browser_open', { url: 'http://localhost:3000/' })
  await run('browser_click', { browser_id: 'own' })
  await Promise.all([run('browser_click', { browser_id: 'a' }), run('browser_type', { browser_id: 'a' })])
  await expect(run('browser_click', { browser_id: 'b' })).rejects.toThrow('Shop b')
  expect(asked).toEqual([
    'Use the browser panes',
    'Use the page “Shop a” (localhost:3000)',
    'Use the page “Shop b” (localhost:3000)',
  ])
})
