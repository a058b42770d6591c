import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { applicationData } from './places.ts'

/**
 * Returns the path of a script for Windows Script Host, after writing it. That host is a part of Windows, and unlike PowerShell it
 * needs no console, which the person would see and could close.
 */
export function writeHostScript(name: string, script: string): string {
  const folder = join(applicationData(), 'Orvo')
  const file = join(folder, name)
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, script)
  return file
}
