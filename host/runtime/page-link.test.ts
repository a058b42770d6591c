import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { PageLink } from './page-link.ts'
import { openPageTransport } from './page-transport.ts'

afterEach(() => vi.unstubAllGlobals())

test('a broken connection loses no messages and repeats none', async () => {
  vi.stubGlobal('window', {})
  const link = new PageLink('page')
  let connection: ServerResponse | undefined
  const server = createServer((request, response) => {
    connection = response
    link.open(response, Number(new URL(request.url!, 'http://host').searchParams.get('from')))
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const transport = openPageTransport(() => {}, `http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  const seen: number[] = []
  transport.on('count', (number: number, _: string, bytes: Uint8Array) => {
    if (bytes.length === number && bytes.every(byte => byte === number)) seen.push(number)
  })

  const haveArrived = (count: number) => expect.poll(() => seen.length).toBeGreaterThan(count)
  const padding = 'x'.repeat(50_000)
  const sent = Array.from({ length: 200 }, (_, index) => index)
  for (const number of sent) {
    link.send({ channel: 'count', args: [number, padding, Buffer.alloc(number, number)] })
    if (number % 50 === 25) {
      await haveArrived(number - 25)
      connection!.destroy()
    }
  }
  await expect.poll(() => seen.length).toBe(200)
  expect(seen).toEqual(sent)

  // Both messages arrive together, but the request's result must be handled before the later event.
  const heard: unknown[] = []
  transport.on('news', () => heard.push('news'))
  const handOn = async (answer: Promise<unknown>) => {
    const result = await answer
    for (let step = 0; step < 20; step++) await Promise.resolve()
    heard.push(result)
  }
  const answered = handOn(transport.request('ask'))
  link.send({ id: 1, result: 'answer' })
  link.send({ channel: 'news', args: [] })
  await answered
  await expect.poll(() => heard).toEqual(['answer', 'news'])

  const refused = transport.request('ask')
  link.send({ id: 2, error: 'Others were faster.', reason: 'pullFirst' })
  await expect(refused).rejects.toMatchObject({ message: 'Others were faster.', reason: 'pullFirst' })
  server.closeAllConnections()
  server.close()
})
