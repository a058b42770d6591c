import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createWriteStream, realpathSync } from 'node:fs'
import { chmod, mkdir, readdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { isPathInside } from '@shared/paths.ts'
import { archiveEnding, unpack } from '@system/archives.ts'
import { isProgram } from '@system/programs.ts'
import { dataFolder } from '../../data-folder.ts'
import type { ListedAgent, Way } from './read-list.ts'

type Archive = Extract<Way, { kind: 'archive' }>
type Version = Pick<ListedAgent, 'id' | 'name' | 'version'>

const root = () => join(dataFolder(), 'agent-programs')
const folderOf = ({ id, version }: Omit<Version, 'name'>) => `${id}-${version}`
export const programPath = (agent: Version, { program }: Archive): string =>
  join(root(), folderOf(agent), program)

/** Programs that are being fetched, by the name of their folder. */
const underway = new Map<string, Promise<void>>()

async function download({ address, sha256 }: Archive, file: string): Promise<void> {
  // Some servers would otherwise have the archive unpacked on arrival, and its checksum would be another one.
  const response = await fetch(address, { headers: { 'accept-encoding': 'identity' } })
  if (!response.ok || !response.body) throw new Error(`the server answered with ${response.status}`)
  if (new URL(response.url).protocol !== new URL(address).protocol)
    throw new Error('the server led to an address that isn’t safe')
  const hash = createHash('sha256')
  const note = async function* (chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      hash.update(chunk)
      yield chunk
    }
  }
  await pipeline(response.body as unknown as AsyncIterable<Uint8Array>, note, createWriteStream(file))
  if (sha256 && hash.digest('hex') !== sha256.toLowerCase())
    throw new Error('the file isn’t the one that the list of agents describes')
}

async function install(agent: Version, way: Archive): Promise<void> {
  const place = join(root(), folderOf(agent))
  // Everything is prepared beside the final folder, so that an interrupted download never counts as installed.
  const beside = `${place}.new`
  const files = join(beside, 'files')
  const program = join(files, way.program)
  try {
    await rm(beside, { recursive: true, force: true })
    await mkdir(dirname(program), { recursive: true, mode: 0o700 })
    const ending = archiveEnding(new URL(way.address).pathname)
    if (ending) {
      const packed = join(beside, `packed${ending}`)
      await download(way, packed)
      await unpack(packed, files).catch((cause: unknown) => {
        throw new Error('its archive can’t be unpacked', { cause })
      })
    } else await download(way, program)
    if (!isPathInside(realpathSync(program), realpathSync(files)))
      throw new Error('its program lies outside of its folder')
    await chmod(program, 0o755)
    await rm(place, { recursive: true, force: true })
    await rename(files, place)
  } catch (error) {
    // A `TypeError` is how `fetch` reports a connection that failed or broke off.
    const isOffline = error instanceof TypeError
    const reason = isOffline ? `${new URL(way.address).host} can’t be reached` : (error as Error).message
    const advice = isOffline ? 'Check the network, then try again' : 'Try again, or choose another agent'
    throw new Error(`${agent.name} could not be fetched: ${reason}. ${advice}.`, { cause: error })
  } finally {
    await rm(beside, { recursive: true, force: true })
  }
}

/** Fetches an agent's program if it isn't there yet. Threads that need it at the same time share one download. */
export async function fetchProgram(agent: Version, way: Archive, signal?: AbortSignal): Promise<void> {
  if (isProgram(programPath(agent, way))) return
  const name = folderOf(agent)
  const running = underway.get(name) ?? install(agent, way).finally(() => underway.delete(name))
  underway.set(name, running)
  await (signal ? Promise.race([running, once(signal, 'abort')]) : running)
  signal?.throwIfAborted()
}

/** Deletes the programs of all other agents and versions, and what interrupted downloads have left. */
export async function removeOtherPrograms(used: readonly Omit<Version, 'name'>[]): Promise<void> {
  const kept = new Set(used.map(folderOf))
  const found = await readdir(root()).catch(() => [])
  for (const name of found)
    if (!kept.has(name) && !underway.has(name.replace(/\.new$/, '')))
      await rm(join(root(), name), { recursive: true, force: true })
}
