import { basename, join } from 'node:path'
import type { ScriptGroup } from '@shared/contract/workspace.ts'
import { readPlainFile } from '../../read-plain-file.ts'
import { cargoScripts } from './cargo-scripts.ts'
import { composeScripts } from './compose-scripts.ts'
import { composerScripts } from './composer-scripts.ts'
import { denoScripts } from './deno-scripts.ts'
import { dotnetScripts } from './dotnet-scripts.ts'
import { findSourceFolders } from './find-source-folders.ts'
import { goScripts } from './go-scripts.ts'
import { gradleScripts, mavenScripts } from './java-scripts.ts'
import { justScripts } from './just-scripts.ts'
import { makeScripts } from './make-scripts.ts'
import { NODE_LOCK_FILES, nodeScripts } from './node-scripts.ts'
import { pythonScripts } from './python-scripts.ts'
import type { ScriptSource, SourceFolder } from './script-source.ts'

const SOURCES: readonly ScriptSource[] = [
  nodeScripts,
  denoScripts,
  cargoScripts,
  goScripts,
  pythonScripts,
  composerScripts,
  gradleScripts,
  mavenScripts,
  dotnetScripts,
  makeScripts,
  justScripts,
  composeScripts,
]
/** Size above which a file isn't read, because it can't be a real list of scripts. */
const MAX_FILE_MB = 64

const fits = (file: string | RegExp, name: string) =>
  typeof file === 'string' ? file === name : file.test(name)

/** Tells if the project's scripts may be others when this file has changed. */
export function isScriptSourceFile(name: string): boolean {
  return NODE_LOCK_FILES.includes(name) || SOURCES.some(({ files }) => files.some(file => fits(file, name)))
}

async function readGroup(
  source: ScriptSource,
  folder: SourceFolder,
  projectId: string,
  known: readonly ScriptGroup[],
  onProblem: (message: string) => void,
): Promise<ScriptGroup | null> {
  const names = [...folder.names].toSorted()
  const file = source.files.flatMap(wanted => names.find(name => fits(wanted, name)) ?? [])[0]
  if (file === undefined) return null
  const sourcePath = join(folder.path, file)
  const id = `${projectId}:${source.type}:${folder.relative}`
  try {
    const bytes = await readPlainFile(sourcePath, MAX_FILE_MB * 1024 * 1024)
    if (!bytes) {
      onProblem(`${sourcePath} is larger than ${MAX_FILE_MB} MB, so its scripts are not listed.`)
      return null
    }
    const text = bytes.toString().replace(/^\uFEFF/, '')
    const found = await source.read(text, folder)
    if (!found?.scripts.length) return null
    const { label, packageManager } = found
    return {
      id,
      label: label || basename(folder.path),
      path: folder.path,
      sourceType: source.type,
      ...(packageManager && { packageManager }),
      scripts: found.scripts.map(({ name, command, content }) => ({
        id: `${id}:${name}`,
        label: name,
        command,
        cwd: folder.path,
        sourceType: source.type,
        sourceName: label || (folder.relative ? `${folder.relative}/${file}` : file),
        sourcePath,
        ...(content !== undefined && { scriptContent: content }),
      })),
    }
  } catch {
    // The file can't be read. It may be half written, because somebody is editing it, so its last scripts are kept.
    return known.find(group => group.id === id) ?? null
  }
}

/**
 * Finds all scripts in a project's files. They are grouped by folder and by the kind of file. If a file can't be read, the
 * scripts that are known from it stay.
 */
export async function scanScripts(
  root: string,
  projectId: string,
  known: readonly ScriptGroup[] = [],
  onProblem: (message: string) => void = () => {},
): Promise<ScriptGroup[]> {
  const groups: ScriptGroup[] = []
  for (const folder of await findSourceFolders(root, isScriptSourceFile)) {
    const found = await Promise.all(
      SOURCES.map(source => readGroup(source, folder, projectId, known, onProblem)),
    )
    groups.push(...found.filter(group => group !== null))
  }
  return groups
}
