import { EndedError, Machine } from './machine.ts'

export const EXTENSION_PROCESS = 'extensions'

/** A question that an extension's code asks the backend, for example to read a setting. */
export interface Question {
  key: string
  id: number
  name: string
  args: unknown[]
}
export interface CallRequest {
  key: string
  kind: string
  name: string
  args: unknown[]
}
/** The result of a call. A failure is returned and not thrown, because only then its kind is kept. */
export type CallOutcome = { value: unknown } | { error: string; ended: boolean } | { unknown: true }

async function newEngine() {
  // Loads the JavaScript engine only now, because no other process needs it.
  const { newQuickJSWASMModuleFromVariant } = await import('quickjs-emscripten-core')
  // Each extension gets an engine of its own, so that they share no memory.
  return newQuickJSWASMModuleFromVariant(import('@jitl/quickjs-wasmfile-release-sync'))
}

export interface ExtensionTasks extends Record<string, (given: never) => unknown> {
  start: (given: { key: string; code: string }) => Promise<CallOutcome>
  call: (request: CallRequest) => Promise<CallOutcome>
  answer: (given: { key: string; id: number; value?: unknown; error?: string }) => Promise<void>
  stop: (given: { key: string }) => Promise<void>
  ping: (given: null) => Promise<null>
}

export function createExtensionTasks(tell: (question: Question) => void): ExtensionTasks {
  const machines = new Map<string, Machine>()
  async function outcomeOf(key: string, work: Promise<unknown>): Promise<CallOutcome> {
    try {
      return { value: await work }
    } catch (error) {
      const machine = machines.get(key)
      if (machine?.ended) machines.delete(key)
      return { error: (error as Error).message, ended: error instanceof EndedError }
    }
  }
  return {
    async start({ key, code }) {
      const machine = new Machine(await newEngine(), (id, name, args) => tell({ key, id, name, args }))
      machines.get(key)?.end(new Error('It was started anew.'))
      machines.set(key, machine)
      const outcome = await outcomeOf(key, machine.load(code))
      if ('error' in outcome && machines.get(key) === machine) machines.delete(key)
      return outcome
    },
    async call({ key, kind, name, args }) {
      const machine = machines.get(key)
      return machine ? outcomeOf(key, machine.call(kind, name, args)) : { unknown: true }
    },
    async answer({ key, id, value, error }) {
      machines.get(key)?.answer(id, value, error)
    },
    async stop({ key }) {
      machines.get(key)?.end(new Error('It was stopped.'))
      machines.delete(key)
    },
    ping: async () => null,
  }
}
