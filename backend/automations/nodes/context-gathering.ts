import { isUtf8 } from 'node:buffer'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { contextNodes as known } from '@shared/automations/nodes/context-gathering.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { toRealPath } from '@system/places.ts'
import { gitClient } from '../../git/git-client.ts'
import { appendToPlainFile } from '../../append-to-plain-file.ts'
import { resolveInside } from '../../resolve-inside.ts'
import { openPlainFile } from '../../read-plain-file.ts'
import { writeWholeFile } from '../../write-whole-file.ts'
import {
  fieldText,
  filledCommand,
  filledText,
  folderOf,
  keep,
  type NodeContext,
  numberField,
  type StepsOf,
} from '../run-context.ts'
import { requireSuccess, runCommand } from './run-command.ts'
import { readLog, scriptBinding } from './terminal-sessions.ts'

type Steps = StepsOf<typeof known>

const SIDES: Readonly<Record<string, string[]>> = { all: ['HEAD'], staged: ['--cached'], unstaged: [] }

const readShellOutput: Steps['readShellOutputAction'] = async context => {
  const output = await runCommand(context, filledCommand(context), numberField(context, 'timeoutMs'))
  context.note({ output })
  if (!context.isRead(context.node.data.outputVariable)) requireSuccess(output)
  return keep(context, output)
}
const readGitDiff: Steps['readGitDiffAction'] = async context => {
  const sides = SIDES[fieldText(context, 'mode')] ?? SIDES.all!
  // Uses `gitClient`, because git alone would run programs that the repository's settings name.
  return keep(context, await gitClient.run('readPatch', { cwd: await folderOf(context), sides }))
}

const readScriptOutput: Steps['readScriptOutputAction'] = async context => {
  const log = await readLog(context, getBindingRuntimeKey(await scriptBinding(context), ''))
  return keep(
    context,
    log
      .trimEnd()
      .split('\n')
      .slice(-(numberField(context, 'lineCount') ?? 200))
      .join('\n'),
  )
}

const MAX_READ = 50 * 1024 * 1024

/** Returns the full path of a file in the folder where the step works. Throws if the file is outside of that folder. */
async function fileOfProject(context: NodeContext<'path' | 'projectId'>): Promise<string> {
  const name = filledText(context, 'path').trim()
  if (!name) throw new Error('There is no path.')
  const path = resolveInside(await folderOf(context), name)
  if (path === null) throw new Error(`${name} lies outside the project.`)
  return path
}

const readFile: Steps['readFileAction'] = async context => {
  const path = await fileOfProject(context)
  const { file, size } = await openPlainFile(path)
  try {
    const length = Math.min(size, Math.floor(numberField(context, 'maxBytes') ?? size))
    if (length > MAX_READ) throw new Error('The file is longer than 50 MB. “Max bytes” reads its beginning.')
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0)
    const bytes = buffer.subarray(0, bytesRead)
    if (length === size) {
      if (!isUtf8(bytes)) context.partlyRead.set(toRealPath(path), 'isn’t a text in UTF-8')
      return keep(context, bytes.toString())
    }
    context.partlyRead.set(toRealPath(path), `is longer than the ${length} bytes that “Max bytes” allows`)
    // `stream` leaves out a character of which the limit has cut off a part.
    const beginning = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes, { stream: true })
    return keep(
      context,
      `${beginning}\n[Orvo has read only the first ${length} of ${size} bytes of this file.]`,
    )
  } finally {
    await file.close()
  }
}
const writeNode: Steps['writeFileAction'] = async context => {
  const path = await fileOfProject(context)
  const content = filledText(context, 'content')
  const { createParentDirs, mode } = context.node.data
  const missing = mode === 'overwrite' && context.partlyRead.get(toRealPath(path))
  if (missing)
    throw new Error(
      `The file stays as it is. An earlier step couldn’t read all of it, because it ${missing}.`,
    )
  if (createParentDirs !== false) await mkdir(dirname(path), { recursive: true })
  if (mode === 'append') await appendToPlainFile(path, content)
  else if (mode === 'overwrite') writeWholeFile(path, content)
  else
    await writeFile(path, content, { flag: 'wx' }).catch((error: unknown) => {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      throw new Error('This file exists already. Choose “Overwrite” or “Append” to change it.')
    })
  return keep(context, { path, bytes: Buffer.byteLength(content), mode })
}

export const contextNodes: Steps = {
  readGitDiffAction: readGitDiff,
  readShellOutputAction: readShellOutput,
  readScriptOutputAction: readScriptOutput,
  readFileAction: readFile,
  writeFileAction: writeNode,
}
