import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createWriteStream, realpathSync } from 'node:fs'
import { chmod, mkdir, readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { move, remove } from '@system/files.ts'
import { isPathInside } from '@shared/paths.ts'
import { archiveEnding, unpack } from '@system/archives.ts'
import { isProgram } from '@system/programs.ts'
import { dataFolder } from '../../data-folder.ts'
import { fetchLimited } from './fetch-limited.ts'
import type { ListedAgent, Way } from './read-list.ts'

type Archive = Extract<Way, { kind: 'archive' }>
type Version = Pick<ListedAgent, 'id' | 'name' | 'version'>

const root = () => join(dataFolder(), 'agent-programs')
/** The name contains "@", which neither ids nor versions do. Two agents could share a folder otherwise. */
const folderOf = ({ id, version }: Omit<Version, 'name'>) => `${id}@${version}`
export const programPath = (agent: Version, { program }: Archive): string =>
  join(root(), folderOf(agent), program)

interface Download {
  done: Promise<void>
  /** Ends the download. */
  stop: AbortController
  /** The number of threads that wait for it. */
  threads: number
}
/** Programs that are being fetched, by the name of their folder. */
const underway = new Map<string, Download>()
const MAX_ARCHIVE = 1_000_000_000
const MAX_UNPACKED = 4_000_000_000

async function download({ address, sha256 }: Archive, file: string, signal: AbortSignal): Promise<void> {
  const hash = createHash('sha256')
  const note = async function* (chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      hash.update(chunk)
      yield chunk
    }
  }
  await pipeline(fetchLimited(address, MAX_ARCHIVE, signal), note, createWriteStream(file))
  if (sha256 && hash.digest('hex') !== sha256.toLowerCase())
    throw new Error('the file isn’t the one that the list of agents describes')
}

async function install(agent: Version, way: Archive, signal: AbortSignal): Promise<void> {
  const place = join(root(), folderOf(agent))
  // Everything is prepared beside the final folder, so that an interrupted download never counts as installed.
  const beside = `${place}.new`
  const files = join(beside, 'files')
  const program = join(files, way.program)
  try {
    await remove(beside)
    await mkdir(dirname(program), { recursive: true, mode: 0o700 })
    const ending = archiveEnding(new URL(way.address).pathname)
    if (ending) {
      const packed = join(beside, `packed${ending}`)
      await download(way, packed, signal)
      await unpack(packed, files, MAX_UNPACKED)
    } else await download(way, program, signal)
    signal.throwIfAborted()
    if (!isPathInside(realpathSync(program), realpathSync(files)))
      throw new Error('its program lies outside of its folder')
    await chmod(program, 0o755)
    await remove(place)
    await move(files, place)
  } catch (error) {
    // A `TypeError` is how `fetch` reports a connection that failed or broke off.
    const isOffline = error instanceof TypeError
    const reason = isOffline ? `${new URL(way.address).host} can’t be reached` : (error as Error).message
    const advice = isOffline ? 'Check the network, then try again' : 'Try again, or choose another agent'
    throw new Error(`${agent.name} could not be fetched: ${reason}. ${advice}.`, { cause: error })
  } finally {
    await remove(beside)
  }
}

function begin(agent: Version, way: Archive): Download {
  const name = folderOf(agent)
  const stop = new AbortController()
  const done = install(agent, way, stop.signal).finally(() => underway.delete(name))
  // All threads may have left when it fails.
  done.catch(() => {})
  const download = { done, stop, threads: 0 }
  underway.set(name, download)
  return download
}
/**
 * Fetches an agent's program if it isn't there yet. Threads that need it at the same time share one download, which ends when the
 * last of them is stopped. Without a `signal`, the caller is no thread, and only gets the result.
 */
export async function fetchProgram(agent: Version, way: Archive, signal?: AbortSignal): Promise<void> {
  signal?.throwIfAborted()
  if (isProgram(programPath(agent, way))) return
  const known = underway.get(folderOf(agent))
  if (known?.stop.signal.aborted) {
    await known.done.catch(() => {})
    return await fetchProgram(agent, way, signal)
  }
  const download = known ?? begin(agent, way)
  if (!signal) return await download.done
  download.threads++
  try {
    await Promise.race([download.done, once(signal, 'abort')])
  } finally {
    if (--download.threads === 0) download.stop.abort()
  }
  signal.throwIfAborted()
}

/** Deletes the programs of all other agents and versions, and what interrupted downloads have left. */
export async function removeOtherPrograms(used: readonly Omit<Version, 'name'>[]): Promise<void> {
  const kept = new Set(used.map(folderOf))
  const found = await readdir(root()).catch(() => [])
  for (const name of found)
    if (!kept.has(name) && !underway.has(name.replace(/\.new$/, '')))
      // If a program can't be deleted, for example because it still runs, that is tried again after the next start.
      await remove(join(root(), name)).catch(() => {})
}
