import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { copyProfile, migrateLegacyProfile } from './profile-migration.ts'

let folder: string
let legacy: string
let target: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-profile-'))
  legacy = join(folder, 'old')
  target = join(folder, 'new')
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

function write(profile: string, text: string): void {
  mkdirSync(profile, { recursive: true })
  writeFileSync(join(profile, 'records'), text)
}

test('an earlier profile is migrated once, and never replaces a newer one', () => {
  expect(migrateLegacyProfile(legacy, target)).toBe('no-legacy')
  write(legacy, 'old')
  mkdirSync(target)
  expect(migrateLegacyProfile(legacy, target)).toBe('moved')
  write(legacy, 'stale')
  expect(migrateLegacyProfile(legacy, target)).toBe('target-exists')
  expect(readFileSync(join(target, 'records'), 'utf8')).toBe('old')
  expect(readFileSync(join(legacy, 'records'), 'utf8')).toBe('stale')
})

test('a copied profile keeps its links, and a failed copy leaves nothing behind', () => {
  write(legacy, 'old')
  symlinkSync('records', join(legacy, 'link'))
  copyProfile(legacy, target)
  expect(lstatSync(join(target, 'link')).isSymbolicLink()).toBe(true)
  expect(readFileSync(join(target, 'link'), 'utf8')).toBe('old')

  // The target already contains a profile.
  expect(() => copyProfile(legacy, target)).toThrow('rename')
  expect(readdirSync(folder).toSorted()).toEqual(['new', 'old'])
})
