import { spawn } from 'node:child_process'
import { personEnvironment } from '@system/person-environment.ts'
import { endProcesses, listGroup } from '@system/runs.ts'
import { keepEnd, MAX_READ, type ShellCommand, type ShellResult, type StartedShell } from './shell.ts'

const PYTHON = '/usr/bin/python3'
/**
 * Python program that starts shell commands. Node.js copies all of its memory for each process that it starts, which takes several
 * times as long as a quick command. Requests begin with a line that has an id and the sizes of the following parts in bytes: the
 * folder, the command and its variables ("NAME=VALUE"). Each command gets two responses: a line with its id, "started" and its process
 * group, and at its end a line with its id, its exit status and the sizes of both outputs, followed by the end of each output. The later
 * output of its background processes is read and thrown away, because a server would fail if nobody read it.
 */
const SERVER = String.raw`
import os, select, signal, time

MOST = ${MAX_READ}
requests = bytearray()
runs, outputs = {}, {}
woken, wake = os.pipe()
os.set_blocking(wake, False)
signal.set_wakeup_fd(wake, warn_on_full_buffer=False)
signal.signal(signal.SIGCHLD, lambda *_: None)
poll = select.poll()
for source in 0, woken:
    poll.register(source, select.POLLIN)

def answer(*parts):
    text = memoryview(b''.join(parts))
    while text:
        text = text[os.write(1, text):]

def read(variables):
    return dict(variable.split(b'=', 1) for variable in variables)

def start(key, folder, command, *variables):
    pipes = os.pipe(), os.pipe()
    actions = [(os.POSIX_SPAWN_OPEN, 0, '/dev/null', os.O_RDONLY, 0)]
    actions += [(os.POSIX_SPAWN_DUP2, end, at + 1) for at, (_, end) in enumerate(pipes)]
    try:
        os.chdir(folder)
        pid = os.posix_spawn('/bin/sh', ['/bin/sh', '-c', command], read(variables),
            file_actions=actions, setpgroup=0, setsigdef=[signal.SIGPIPE, signal.SIGXFSZ])
        runs[key] = pid, [bytearray(), bytearray()]
        os.chdir('/')
        answer(key, b' started %d\n' % pid)
    except OSError as error:
        problem = str(error).encode()
        answer(key, b' none 0 %d\n' % len(problem), problem)
    for _, end in pipes:
        os.close(end)
    for at, (source, _) in enumerate(pipes):
        if key in runs:
            os.set_blocking(source, False)
            outputs[source] = key, runs[key][1][at]
            poll.register(source, select.POLLIN)
        else:
            os.close(source)

def receive(source):
    """Reads a part of an output. Returns false if there is none now."""
    try:
        received = os.read(source, 65536)
    except BlockingIOError:
        return False
    key, text = outputs[source]
    if not received:
        del outputs[source]
        poll.unregister(source)
        os.close(source)
    elif key in runs:
        text += received
        if len(text) > 2 * MOST:
            del text[:-MOST]
    return received

def settle():
    for key, (pid, texts) in list(runs.items()):
        ended, status = os.waitpid(pid, os.WNOHANG)
        if ended:
            for source in [source for source, output in outputs.items() if output[0] == key]:
                while receive(source):
                    pass
            del runs[key]
            out, err = (text[-MOST:] for text in texts)
            answer(b'%b %d %d %d\n' % (key, status, len(out), len(err)), out, err)

def take():
    while (head := requests.find(b'\n')) >= 0:
        key, *sizes = bytes(requests[:head]).split()
        at, parts = head + 1, []
        for size in map(int, sizes):
            parts.append(bytes(requests[at:at + size]))
            at += size
        if len(requests) < at:
            return
        del requests[:at]
        start(key, *parts)

answer(b'ready\n')
while True:
    for source, _ in poll.poll():
        if source == woken:
            os.read(woken, 512)
            settle()
        elif source == 0:
            received = os.read(0, 65536)
            if not received:
                break
            requests += received
            take()
        elif source in outputs:
            receive(source)
    else:
        continue
    break

# The backend was killed, so end its commands.
def tell(name):
    for group, _ in runs.values():
        try:
            os.killpg(group, name)
        except OSError:
            pass

tell(signal.SIGTERM)
late = time.monotonic() + 2
while runs and time.monotonic() < late:
    time.sleep(0.05)
    for key, (pid, _) in list(runs.items()):
        if os.waitpid(pid, os.WNOHANG)[0]:
            del runs[key]
tell(signal.SIGKILL)
`

const toVariables = (env: Readonly<Record<string, string | undefined>>): string[] =>
  Object.entries(env).flatMap(([name, value]) => (value === undefined ? [] : `${name}=${value}`))

/** How long commands may take to end when the backend ends. */
const LAST_MS = 2000

type Settle = (result: ShellResult | Error) => void

export class ShellServer {
  /** Resolves to true if the program can run on this system. */
  readonly isThere: Promise<boolean>
  private readonly child = spawn(PYTHON, ['-I', '-S', '-c', SERVER], {
    // The program gets a session of its own. Its commands then have no terminal in which they could ask for input.
    detached: true,
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  private readonly waiting = new Map<string, Settle>()
  /** The process groups of running commands. */
  private readonly groups = new Map<string, number>()
  /** Called with the process group of a command once it has started. */
  private readonly starting = new Map<string, (group: number) => void>()
  private received: Buffer = Buffer.alloc(0)
  private lastId = 0

  constructor(onEnd: () => void) {
    const { child } = this
    this.isThere = new Promise(resolve => {
      const end = () => {
        resolve(false)
        onEnd()
        this.interrupt()
      }
      child.once('error', end).once('close', end)
      child.stdin.on('error', () => {})
      child.stdout.once('data', (first: Buffer) => {
        resolve(true)
        child.stdout.on('data', (chunk: Buffer) => this.take(chunk))
        // The first output may already contain an answer.
        this.take(first.subarray(first.indexOf('\n') + 1))
      })
    })
  }

  readonly start = ({ command, cwd, env = personEnvironment() }: ShellCommand): StartedShell => {
    const id = String(++this.lastId)
    const done = new Promise<ShellResult>((resolve, reject) => {
      this.waiting.set(id, result => (result instanceof Error ? reject(result) : resolve(result)))
    })
    this.ask(id, [cwd, command, ...toVariables(env)])
    // Kept here, because `groups` forgets a command when its shell exits, and other processes of the group may still run.
    const started = new Promise<number>(resolve => this.starting.set(id, resolve))
    return {
      done,
      async end(isOver) {
        const group = await started
        await endProcesses(() => listGroup(group), isOver)
      },
    }
  }
  private interrupt(): void {
    for (const settle of this.waiting.values()) settle(new Error('The command was interrupted.'))
    this.waiting.clear()
  }
  async close(): Promise<void> {
    this.interrupt()
    await Promise.all([...this.groups.values()].map(group => endProcesses(() => listGroup(group), LAST_MS)))
    this.child.stdin.end()
  }

  private ask(id: string, parts: readonly string[]): void {
    const head = [id, ...parts.map(part => Buffer.byteLength(part))].join(' ')
    this.child.stdin.write(`${head}\n${parts.join('')}`)
  }
  private take(chunk: Buffer): void {
    this.received = this.received.length ? Buffer.concat([this.received, chunk]) : chunk
    for (;;) {
      const head = this.received.indexOf('\n')
      if (head < 0) return
      const [id = '', status, ...sizes] = this.received.toString('latin1', 0, head).split(' ')
      if (status === 'started') {
        this.groups.set(id, Number(sizes[0]))
        this.starting.get(id)?.(Number(sizes[0]))
        this.starting.delete(id)
        this.received = this.received.subarray(head + 1)
        continue
      }
      const middle = head + 1 + Number(sizes[0])
      const end = middle + Number(sizes[1])
      if (this.received.length < end) return
      const read = (from: number, to: number) => keepEnd(this.received.toString('utf8', from, to), to - from)
      const text = { stdout: read(head + 1, middle), stderr: read(middle, end) }
      this.received = this.received.subarray(end)
      const settle = this.waiting.get(id)
      this.waiting.delete(id)
      this.groups.delete(id)
      this.starting.delete(id)
      if (status === 'none') settle?.(new Error(`It can’t be started: ${text.stderr}`))
      // If a signal has ended the process, its number is in the lower byte.
      else settle?.({ ...text, exitCode: Number(status) & 127 ? null : Number(status) >> 8 })
    }
  }
}
