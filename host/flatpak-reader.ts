/*
 * Streams a file from outside the Flatpak sandbox through a shell that `flatpak-spawn` starts
 * there. The shell prints one version line and then the raw content; `openHostReader` separates
 * the two. `fetchHostAsset` counts the bytes it has delivered, so that after a pause it can start
 * a new process at that offset, provided that the version is the same.
 */
import { spawn } from 'node:child_process'
import { isAbsolute } from 'node:path'
import { FLATPAK_SPAWN } from './flatpak.ts'

const IDLE_MS = 30_000
const MAX_VERSION_BYTES = 512
/**
 * Device, inode and size, then the modification and change times, which contain spaces and colons
 * themselves.
 */
const VERSION = /^\d+:\d+:\d+:[\u0020-\u007e]+$/
const CHANGED_CODE = 42

/**
 * Prints the file's identity and modification time, then its content from an offset. Descriptor 3 stays on the same file even if
 * it is replaced.
 */
const READER = `exec 3<"$1" || exit 1
[ -f /proc/self/fd/3 ] || exit 1
version=$(LC_ALL=C /bin/stat -L -c %d:%i:%s:%y:%z /proc/self/fd/3) || exit 1
[ -z "$3" ] || [ "$3" = "$version" ] || exit ${CHANGED_CODE}
printf '%s\\n' "$version"
exec /bin/tail -c "+$2" <&3`

interface HostReader {
  version: string
  /** Null at the end of the file; rejects if the rest can't be read. */
  next: () => Promise<Buffer | null>
  stop: () => void
}

/** Opens a file outside the sandbox. With `expected`, only if the file is still in that version. */
async function openHostReader(
  path: string,
  offset: number,
  expected = '',
  program = FLATPAK_SPAWN,
): Promise<HostReader> {
  // The shell gets `host-asset-reader` as `$0`, and the path, start and expected version as `$1`
  // to `$3`. As the path isn't part of the script's text, it needs no escaping.
  const outside = ['--host', '--watch-bus', '--directory=/', '/bin/sh', '-c', READER, 'host-asset-reader']
  // `tail -c +N` counts from 1, so offset 0 becomes `+1`, the whole file.
  const child = spawn(program, [...outside, path, String(offset + 1), expected], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const exit = new Promise<number | null | Error>(done => {
    child.once('error', done)
    child.once('close', done)
  })
  const chunks = child.stdout[Symbol.asyncIterator]() as AsyncIterator<Buffer>
  const stop = () => void child.kill()
  async function next(): Promise<Buffer | null> {
    const { done, value } = await chunks.next()
    if (!done) return value
    // The end of the output isn't proof of a complete file, as the process may have failed midway.
    // Only exit code 0 counts as the end.
    const code = await exit
    if (code === CHANGED_CODE) throw new Error('Host file changed while reading.')
    if (code !== 0) throw code instanceof Error ? code : new Error('Host file reader failed.')
    return null
  }
  try {
    let head = Buffer.alloc(0)
    let end = -1
    while ((end = head.indexOf(10)) < 0) {
      if (head.length > MAX_VERSION_BYTES) throw new Error('Host file metadata is too long.')
      const chunk = await next()
      if (!chunk) throw new Error('Host file reader omitted metadata.')
      head = Buffer.concat([head, chunk])
    }
    const version = head.toString('latin1', 0, end)
    if (!VERSION.test(version)) throw new Error('Invalid host file metadata.')
    if (expected && version !== expected) throw new Error('Host file changed while reading.')
    // The chunk with the version line may already contain the start of the file, which `next` must
    // return first.
    let rest: Buffer | null = head.subarray(end + 1)
    return {
      version,
      stop,
      async next() {
        const first = rest
        rest = null
        return first?.length ? first : next()
      },
    }
  } catch (error) {
    stop()
    throw error
  }
}

/**
 * Streams a file outside the sandbox. During a long pause the reading process is ended; later it continues only if the file is
 * unchanged.
 */
export async function fetchHostAsset(
  path: string,
  {
    program = FLATPAK_SPAWN,
    signal,
  }: {
    signal?: AbortSignal
    program?: string
  } = {},
): Promise<ReadableStream<Uint8Array> | null> {
  // A relative path would be resolved against `/` outside, and a process argument can't contain a
  // null character.
  if (!isAbsolute(path) || path.includes('\0')) return null
  let reader: HostReader | null = await openHostReader(path, 0, '', program).catch(() => null)
  if (!reader) return null
  const { version } = reader
  let offset = 0
  let idle: ReturnType<typeof setTimeout> | undefined
  function drop(): void {
    clearTimeout(idle)
    reader?.stop()
    reader = null
  }
  signal?.addEventListener('abort', drop, { once: true })
  // With a `highWaterMark` of 0, `pull` runs only when the consumer reads, so the timer set after
  // a chunk measures the consumer's pause.
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        // `drop` clears the reader on abort, so without this check the next pull would open a new
        // one.
        signal?.throwIfAborted()
        clearTimeout(idle)
        let isLate = false
        // While a chunk is awaited, this timer limits the wait. Ending the process makes the
        // pending read fail, and `isLate` turns that into a timeout error.
        idle = setTimeout(() => {
          isLate = true
          drop()
        }, IDLE_MS)
        try {
          reader ??= await openHostReader(path, offset, version, program)
          const chunk = await reader.next()
          clearTimeout(idle)
          if (!chunk) {
            drop()
            return controller.close()
          }
          offset += chunk.length
          controller.enqueue(chunk)
          idle = setTimeout(drop, IDLE_MS)
          idle.unref()
        } catch (error) {
          drop()
          throw isLate ? new Error('Host file reader timed out.', { cause: error }) : error
        }
      },
      cancel: drop,
    },
    { highWaterMark: 0 },
  )
}
