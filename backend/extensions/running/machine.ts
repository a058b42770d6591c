import type { QuickJSContext, QuickJSHandle, QuickJSWASMModule } from 'quickjs-emscripten-core'

const MEMORY_BYTES = 32 << 20
const STACK_BYTES = 512 << 10
/** How long code may run without waiting for something. */
const SLICE_MS = 200
const CALL_MS = 30_000
const MAX_ANSWER = 262_144
const MAX_QUESTION = 4 << 20
/** How many questions an extension may ask the backend at the same time. More have to wait inside the engine. */
const MAX_OPEN = 16

/**
 * Code that runs inside the engine, and gives the extension its `orvo` functions. Only text is passed between the engine and this
 * program.
 */
const INSIDE = `(ask, done) => {
  const { parse, stringify } = JSON
  const waiting = new Map()
  const queue = []
  let last = 0
  let open = 0
  const askNext = () => {
    while (open < ${MAX_OPEN} && queue.length) {
      open++
      ask(...queue.shift())
    }
  }
  const names = ['emit', 'fetch', 'get', 'log', 'openPane', 'openSetup', 'projects', 'set', 'settings', 'withdraw']
  const call = name => (...args) => new Promise((resolve, reject) => {
    waiting.set(++last, { resolve, reject })
    queue.push([last, name, stringify(args)])
    askNext()
  })
  globalThis.orvo = Object.freeze(Object.fromEntries(names.map(name => [name, call(name)])))
  let loaded
  return {
    load(module) {
      loaded = Promise.resolve(module)
      loaded.then(() => done(0, 'null', ''), error => done(0, '', String(error?.message ?? error)))
    },
    answer(id, text, error) {
      const { resolve, reject } = waiting.get(id)
      waiting.delete(id)
      open--
      askNext()
      error ? reject(new Error(error)) : resolve(text ? parse(text) : undefined)
    },
    run(id, kind, name, text) {
      loaded.then(module => {
        const own = name ? (Object.hasOwn(module[kind] ?? {}, name) ? module[kind][name] : undefined) : module[kind]
        if (typeof own !== 'function') throw new Error('This extension has no ' + kind + (name ? ' ' + name : ''))
        return own(...parse(text))
      }).then(value => stringify(value ?? null) ?? 'null').then(answer => done(id, answer, ''), error => done(id, '', String(error?.message ?? error) || 'Failed'))
    },
  }
}`

/** Thrown when an extension was killed because of what it did. Errors that the extension reports itself have another type. */
export class EndedError extends Error {}

function processorMs(): number {
  const { system, user } = process.cpuUsage()
  return (system + user) / 1000
}

interface Running {
  resolve: (value: unknown) => void
  reject: (error: Error) => void
  timer: NodeJS.Timeout
}

/**
 * Runs the code of one extension, in an engine of its own. The code can't reach this program, the system or the network. Between
 * two calls, it stands still. After it was killed, the engine is only released, because nobody knows in which state it is.
 */
export class Machine {
  private readonly context: QuickJSContext
  private readonly running = new Map<number, Running>()
  private inside: QuickJSHandle | undefined
  private sliceEnds = 0
  private sliceUsed = 0
  private open = 0
  /** Questions and answers that came between two calls. They are continued with the next call. */
  private held: (() => void)[] = []
  /**
   * Set when the code has taken too long. That has to be remembered, because the code can catch the error by which the engine
   * interrupts it.
   */
  private isOverdue = false
  private lastCall = 0
  ended: Error | null = null

  constructor(
    engine: QuickJSWASMModule,
    private readonly ask: (id: number, name: string, args: unknown[]) => void,
  ) {
    const runtime = engine.newRuntime()
    runtime.setMemoryLimit(MEMORY_BYTES)
    runtime.setMaxStackSize(STACK_BYTES)
    runtime.setInterruptHandler(() => (this.isOverdue ||= this.hasUsedSlice()))
    this.context = runtime.newContext()
  }

  /** Runs the extension's main file. It may already ask the backend something. */
  load(code: string): Promise<unknown> {
    const { context } = this
    const ask = context.newFunction('ask', (id, name, args) => this.takeQuestion(id, name, args))
    const done = context.newFunction('done', (id, text, error) => this.takeResult(id, text, error))
    const loaded = this.wait(0)
    this.slice(() => {
      const make = context.unwrapResult(context.evalCode(`(${INSIDE})`, 'inside.js'))
      this.inside = context.unwrapResult(context.callFunction(make, context.undefined, ask, done))
      const module = context.unwrapResult(context.evalCode(code, 'main.js', { type: 'module' }))
      this.enter('load', module)
    })
    return loaded
  }
  call(kind: string, name: string, args: unknown[]): Promise<unknown> {
    if (this.ended) return Promise.reject(this.ended)
    const id = ++this.lastCall
    const result = this.wait(id)
    for (const goOn of this.held.splice(0)) goOn()
    if (this.ended) return result
    const { context } = this
    this.slice(() => {
      const given = [kind, name, JSON.stringify(args)].map(text => context.newString(text))
      this.enter('run', context.newNumber(id), ...given)
    })
    return result
  }
  answer(id: number, value: unknown, error: string | undefined): void {
    if (this.ended) return
    // The answer has to wait for the next call, because the code stands still.
    if (!this.running.size) return void this.held.push(() => this.answer(id, value, error))
    this.open--
    const { context } = this
    const text = value === undefined ? '' : JSON.stringify(value)
    this.slice(() =>
      this.enter('answer', context.newNumber(id), context.newString(text), context.newString(error ?? '')),
    )
  }
  end(error: Error): void {
    if (this.ended) return
    this.ended = error
    for (const { reject, timer } of this.running.values()) {
      clearTimeout(timer)
      reject(error)
    }
    this.running.clear()
    this.held = []
  }

  private wait(id: number): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => this.end(new EndedError('It took too long.')), CALL_MS)
      this.running.set(id, { resolve, reject, timer })
    })
  }
  private enter(name: string, ...given: QuickJSHandle[]): void {
    const { context, inside } = this
    const own = context.getProp(inside!, name)
    const result = context.unwrapResult(context.callFunction(own, inside!, ...given))
    for (const handle of [own, result, ...given]) handle.dispose()
  }
  /**
   * Tells if the code has taken too long. Also measures the processor's time, because on a busy computer the code may not have
   * run at all.
   */
  private hasUsedSlice(): boolean {
    return performance.now() > this.sliceEnds && processorMs() - this.sliceUsed > SLICE_MS
  }
  private slice(work: () => void): void {
    this.sliceEnds = performance.now() + SLICE_MS
    this.sliceUsed = processorMs()
    try {
      work()
      const jobs = this.context.runtime.executePendingJobs()
      if (jobs.error) throw this.context.dump(jobs.error)
    } catch (error) {
      if (!this.isOverdue) this.end(new EndedError((error as Partial<Error>).message ?? String(error)))
    }
    if (this.isOverdue) this.end(new EndedError('It took too much time without a pause.'))
  }
  private takeQuestion(id: QuickJSHandle, name: QuickJSHandle, args: QuickJSHandle): void {
    // This is checked here, too, because the extension's code can change the queue inside the engine.
    if (this.open >= MAX_OPEN) throw new Error('This asks too much at once.')
    const text = this.context.getString(args)
    if (text.length > MAX_QUESTION) throw new Error('This is too large.')
    this.open++
    const question = [this.context.getNumber(id), this.context.getString(name)] as const
    const ask = () => this.ask(...question, JSON.parse(text) as unknown[])
    if (this.running.size) ask()
    else this.held.push(ask)
  }
  private takeResult(idHandle: QuickJSHandle, textHandle: QuickJSHandle, errorHandle: QuickJSHandle): void {
    const id = this.context.getNumber(idHandle)
    const call = this.running.get(id)
    if (!call || this.isOverdue) return
    this.running.delete(id)
    clearTimeout(call.timer)
    const error = this.context.getString(errorHandle)
    const text = this.context.getString(textHandle)
    if (error) call.reject(new Error(error.slice(0, 10_000)))
    else if (text.length > MAX_ANSWER) call.reject(new Error('The answer is too large.'))
    else call.resolve(JSON.parse(text))
  }
}
