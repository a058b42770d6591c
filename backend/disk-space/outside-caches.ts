/*
 * Finds tool caches on the machine and the storage of Docker and Podman, and pairs what the page
 * shows about each with the words of the command that cleans it. The tool caches come from a fixed
 * list and are measured on disk, while the container programs are asked for their own figures. A
 * cache that doesn't exist, or a container program that gives no answer, yields an empty list, so
 * results can simply be joined. Cleaning itself doesn't happen here.
 */
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { DiskOutsideEntry, DiskOutsideKind } from '@shared/contract/disk-space.ts'
import { homeFolder } from '@system/places.ts'
import { measureFolder } from './measure-folder.ts'
import { runCommand } from './run-command.ts'

interface Cache {
  kind: DiskOutsideKind
  /**
   * Tells apart caches of one kind, such as the sources and downloads of cargo.
   */
  label?: string
  /** Places in which the cache may be. The first one that exists is used. */
  places: string[]
  /** Command that cleans the cache. Without one, its folder is deleted. */
  args?: [program: string, ...args: string[]]
}

/** Lists caches of tools. These fill them again by themselves. */
function listCaches(home: string): Cache[] {
  // With `||`, an empty variable counts as unset. Otherwise it would lead to the relative path
  // `registry`.
  const cargo = join(process.env.CARGO_HOME || join(home, '.cargo'), 'registry')
  const cache = process.env.XDG_CACHE_HOME || join(home, '.cache')
  const mac = join(home, 'Library', 'Caches')
  const windows = process.env.LOCALAPPDATA || join(home, 'AppData', 'Local')
  // Places of all platforms are listed together, because a later check for existence picks the
  // right one.
  return [
    {
      kind: 'pnpm',
      places: [
        join(home, '.local/share/pnpm/store'),
        join(home, 'Library/pnpm/store'),
        join(windows, 'pnpm/store'),
      ],
      args: ['pnpm', 'store', 'prune'],
    },
    { kind: 'cargo', label: 'sources', places: [join(cargo, 'src')] },
    { kind: 'cargo', label: 'downloads', places: [join(cargo, 'cache')] },
    {
      kind: 'userCache',
      label: 'npm',
      places: [join(home, '.npm/_cacache'), join(windows, 'npm-cache/_cacache')],
      args: ['npm', 'cache', 'clean', '--force'],
    },
    {
      kind: 'userCache',
      label: 'Yarn',
      places: [join(cache, 'yarn'), join(mac, 'Yarn'), join(windows, 'Yarn/Cache')],
      args: ['yarn', 'cache', 'clean'],
    },
    {
      kind: 'userCache',
      label: 'pip',
      places: [join(cache, 'pip'), join(mac, 'pip'), join(windows, 'pip/cache')],
      args: ['pip', 'cache', 'purge'],
    },
    {
      kind: 'userCache',
      label: 'Go builds',
      places: [cache, mac, windows].map(folder => join(folder, 'go-build')),
      args: ['go', 'clean', '-cache'],
    },
  ]
}

/**
 * Looks for the file in the folders of PATH without starting it. On Windows, the name has an
 * ending, so `npm` is found as `npm.cmd`.
 */
const isInstalled = (program: string): boolean =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .some(folder => folder && ['', '.exe', '.cmd'].some(end => existsSync(join(folder, program + end))))
/**
 * A word with any other character, such as a space or a backslash, is put in quotes. So is an
 * empty one.
 */
const isSafe = /^[\w./:=@-]+$/
const quote = (word: string) => (isSafe.test(word) ? word : `'${word.replaceAll("'", String.raw`'\''`)}'`)

/** Deletes a folder in a terminal of the person, whose usual shell on Windows is PowerShell. */
const REMOVE = process.platform === 'win32' ? ['Remove-Item', '-Recurse', '-Force'] : ['rm', '-rf']

export interface OutsideCache {
  entry: DiskOutsideEntry
  args: string[]
}

async function measureCache({ args, kind, label, places }: Cache): Promise<OutsideCache[]> {
  const path = places.find(place => existsSync(place))
  const measured = path && (await measureFolder(path, () => false))
  if (!path || !measured) return []
  const { apparentBytes, uniqueBytes } = measured
  // A cache whose program is missing is still listed with its size, but with the reason why its
  // command can't run.
  const run: DiskOutsideEntry['run'] = args
    ? {
        mode: 'command',
        ...(!isInstalled(args[0]) && { unavailable: `${args[0]} isn't installed on this machine.` }),
      }
    : { mode: 'removal' }
  // The entry shows these words quoted for a terminal; `args` returns them unquoted, as a program
  // started without a shell needs them.
  const words = args ?? [...REMOVE, path]
  const entry: DiskOutsideEntry = {
    kind,
    ...(label && { label }),
    path,
    command: words.map(quote).join(' '),
    bytes: uniqueBytes,
    ...(apparentBytes !== uniqueBytes && { apparentBytes }),
    run,
  }
  return [{ entry, args: words }]
}

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB']
/** Reads a size such as "1.2GB" or "3.4kB (56%)". Undefined for anything else. */
function readSize(text: string): number | undefined {
  // Only the beginning has to fit, so "3.4kB (56%)" gives 3.4 and "kB", which is 3.4 * 1000 ** 1 =
  // 3400. "0B" gives 0, which differs from undefined.
  const [, number, unit = ''] = /^([\d.]+)\s*([kKMGT]?B)/.exec(text) ?? []
  const power = UNITS.indexOf(unit.toUpperCase())
  return number && power >= 0 ? Math.round(Number(number) * 1000 ** power) : undefined
}
/** How long to wait for Docker or Podman. If they hang, the other caches are still listed. */
const LIMIT_MS = 20_000
const LOSES_CONTAINERS = 'Stopped containers go as well, with everything that was written in them.'
async function measureContainers(program: 'docker' | 'podman'): Promise<OutsideCache[]> {
  if (!isInstalled(program)) return []
  const { output = '', success } = await runCommand(
    [program, 'system', 'df', '--format', '{{json .}}'],
    LIMIT_MS,
  )
  // A program stopped at the time limit ends up here as well.
  if (!success) return []
  // Each line is a JSON object of its own. Warnings are mixed into the output, so lines that can't
  // be parsed are dropped.
  const rows = output.split('\n').flatMap((line): Record<string, string>[] => {
    try {
      return [JSON.parse(line) as Record<string, string>]
    } catch {
      return []
    }
  })
  const reclaimable = (type: string) => readSize(rows.find(({ Type }) => Type === type)?.Reclaimable ?? '')
  // Only images without a name are counted, because `prune` leaves all others.
  const nameless = await runCommand(
    [program, 'images', '--filter', 'dangling=true', '--format', '{{.Size}}'],
    LIMIT_MS,
  )
  // Unknown sizes and the empty last line count as 0: containers of 1.2GB, no build cache and
  // nameless images of 300MB and 200MB make 1.7 GB.
  const freed = [
    reclaimable('Containers'),
    reclaimable('Build Cache'),
    ...(nameless.output ?? '').split('\n').map(readSize),
  ].reduce<number>((sum, bytes) => sum + (bytes ?? 0), 0)
  const describe = (
    kind: DiskOutsideKind,
    type: string,
    args: string[],
    reclaimableBytes: number | undefined,
    sensitive?: string,
  ) => {
    const row = rows.find(({ Type }) => Type === type)
    const bytes = readSize(row?.Size ?? '')
    // Nothing is listed for a missing row or a size of 0. With an unreadable size, the entry stays
    // but has no `bytes`.
    if (!row || bytes === 0) return []
    const entry: DiskOutsideEntry = {
      kind,
      path: program,
      command: args.join(' '),
      ...(bytes !== undefined && { bytes }),
      ...(reclaimableBytes !== undefined && { reclaimableBytes }),
      run: { mode: 'command', ...(sensitive && { sensitive }) },
    }
    return [{ entry, args }]
  }
  // `system prune` also clears the build cache, so the two reclaimable amounts overlap and mustn't
  // be added up.
  return [
    ...describe(program, 'Images', [program, 'system', 'prune', '--force'], freed, LOSES_CONTAINERS),
    ...describe(
      'containers',
      'Build Cache',
      [program, 'builder', 'prune', '--force'],
      reclaimable('Build Cache'),
    ),
  ]
}

export async function measureOutsideCaches(_: null): Promise<OutsideCache[]> {
  const found: OutsideCache[] = []
  for (const cache of listCaches(homeFolder())) found.push(...(await measureCache(cache)))
  const containers = await Promise.all([measureContainers('docker'), measureContainers('podman')])
  return [...found, ...containers.flat()]
}
