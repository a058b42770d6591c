/*
 * Runs small extensions in the real engine through the same tasks that the extension process
 * offers, but within the test's own process. Questions from extension code arrive at a callback,
 * which plays the backend and sends the result back with the answer task. Each test creates its
 * own tasks, so no extension outlives its test in another one's map.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createExtensionTasks, type ExtensionTasks, type Question } from './extension-tasks.ts'

type Services = Record<string, (...args: never[]) => unknown>

/**
 * Answers questions from the given services. A name that isn't among them gets the error
 * 'NotAllowed', so without services everything is refused.
 */
function run(services: Services = {}): ExtensionTasks {
  const tasks = createExtensionTasks(({ key, id, name, args }: Question) => {
    const service = services[name] as ((...args: unknown[]) => unknown) | undefined
    // The callback may use tasks although it is assigned by this very statement, because a
    // question can't come before an extension has been started.
    void tasks.answer({ key, id, ...(service ? { value: service(...args) } : { error: 'NotAllowed' }) })
  })
  return tasks
}
const example = (name: string) =>
  readFileSync(new URL(`../../../tests/extensions/${name}/main.js`, import.meta.url), 'utf8')

test('an extension stores data, reports an event and answers its own page', async () => {
  const stored = new Map<string, unknown>()
  const events: unknown[] = []
  const tasks = run({
    get: (key: string) => stored.get(key),
    set: (key: string, value: unknown) => void stored.set(key, value),
    emit: (event: unknown) => void events.push(event),
  })
  await tasks.start({ key: 'a', code: example('hello') })
  const greet = { key: 'a', kind: 'commands', name: 'greet', args: [{ projectId: 'p' }] }
  // The result of the first greeting isn't looked at. It is there so that the second one has to
  // find the stored count and answer with number 2.
  await tasks.call(greet)
  expect(await tasks.call(greet)).toEqual({ value: { message: 'Hello number 2' } })
  // Index 1 is the event of the second greeting.
  expect(events[1]).toMatchObject({ id: 'g2', kind: 'greeted', projectId: 'p' })
  expect(await tasks.call({ key: 'a', kind: 'request', name: '', args: [{ ask: 'count' }] })).toEqual({
    value: 2,
  })
})

// Each code becomes the body of an async function, which is why it may use await and return. The
// last column is a part of the expected error message.
test.each([
  ['loops for ever', 'for (;;);', 'without a pause'],
  ['loops for ever after a pause', 'await null; for (;;);', 'without a pause'],
  ['tries a pattern for ever', '/(a+)+$/.test("a".repeat(40) + "b")', 'without a pause'],
  ['takes all memory', 'const all = []; for (;;) all.push("x".repeat(1e5) + all.length)', 'without a pause'],
  ['calls itself for ever', 'const f = () => f() + 1; f()', 'call stack size exceeded'],
  ['looks for the process', 'process.exit()', "'process' is not defined"],
  ['asks for a module', 'await import("node:fs")', 'node:fs'],
  ['makes code that looks outside', 'return Function("return require")()', "'require' is not defined"],
  ['uses what was not offered', 'await orvo.emit({})', 'NotAllowed'],
  ['answers far too much', 'return "x".repeat(2e6)', 'too large'],
  ['answers more than its memory holds', 'return "x".repeat(3e7)', 'out of memory'],
])('an extension that %s fails, and another one keeps running', async (_, code, message) => {
  const tasks = run()
  // Both extensions live in the same tasks, and the good one is called after the bad one failed.
  // An answer of 1 shows that the failure didn't spread.
  await tasks.start({ key: 'good', code: 'export const request = value => value' })
  await tasks.start({ key: 'bad', code: `export const request = async () => { ${code} }` })
  const outcome = await tasks.call({ key: 'bad', kind: 'request', name: '', args: [] })
  expect(outcome).toHaveProperty('error', expect.stringContaining(message))
  expect(await tasks.call({ key: 'good', kind: 'request', name: '', args: [1] })).toEqual({ value: 1 })
})

test('a value that is no data arrives as null', async () => {
  const tasks = run()
  // The handler returns a function, which can't be passed on as data. The call still succeeds,
  // with null as its value.
  await tasks.start({ key: 'a', code: 'export const request = () => () => 1' })
  expect(await tasks.call({ key: 'a', kind: 'request', name: '', args: [] })).toEqual({ value: null })
})

test('many requests of an extension are sent a few at a time, also those made between two calls', async () => {
  let open = 0
  let most = 0
  const tasks = createExtensionTasks(async ({ key, id, args }) => {
    // Counts the questions that are open at once. The pause below keeps each one open for a
    // moment, so that they overlap and the peak becomes visible.
    most = Math.max(most, ++open)
    await new Promise(resolve => setTimeout(resolve, 1))
    open--
    void tasks.answer({ key, id, value: args[0] })
  })
  // The first call starts 100 requests and returns 0 without waiting for them. The second call
  // returns the promise kept in early, so it ends when all of them are answered.
  const code = `
    let early
    export const request = async () => {
      if (early) return early
      early = new Promise(done => Promise.all(Array.from({ length: 100 }, (_, at) => orvo.get(at))).then(done))
      return 0
    }`
  await tasks.start({ key: 'a', code })
  const ask = () => tasks.call({ key: 'a', kind: 'request', name: '', args: [] })
  expect(await ask()).toEqual({ value: 0 })
  expect(await ask()).toEqual({ value: Array.from({ length: 100 }, (_, at) => at) })
  // Exactly 16 shows both that the limit holds and that it is used in full. With one request at a
  // time this would be 1, and without a limit it could reach 100.
  expect(most).toBe(16)
})

test('an extension is suspended once it has answered', async () => {
  let asked = 0
  const tasks = run({ get: () => ++asked })
  // The inner loop isn't awaited, so the handler returns 1 while the loop would go on asking for
  // ever.
  const code = 'export const request = () => { (async () => { for (;;) await orvo.get("x") })(); return 1 }'
  await tasks.start({ key: 'a', code })
  await tasks.call({ key: 'a', kind: 'request', name: '', args: [] })
  const before = asked
  await new Promise(resolve => setTimeout(resolve, 50))
  // One question may still come through after the answer, but a loop that kept running would ask
  // far more often within 50 ms.
  expect(asked - before).toBeLessThan(2)
})
