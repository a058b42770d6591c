#!/usr/bin/env node
// Runs the backend with V8's code cache of an earlier run: compiling it took longer than all else that the backend does at its start.
const { createHash } = require('node:crypto')
const { readFileSync, renameSync, writeFileSync } = require('node:fs')
const { wrap } = require('node:module')
const { constants, Script } = require('node:vm')

const filename = `${__dirname}/backend.js`
const cacheFile = `${filename}.cache`
// The build writes only ASCII, which takes half the memory when it is read as Latin-1.
const source = readFileSync(filename, 'latin1')
/** V8 compares only the length of a source with its cache, and would run the code of another build. */
const hash = createHash('sha1').update(source, 'latin1').digest()

function readCache() {
  try {
    const cache = readFileSync(cacheFile)
    return hash.equals(cache.subarray(0, hash.length)) ? cache.subarray(hash.length) : undefined
  } catch {}
}
const cachedData = readCache()
const script = new Script(wrap(source), {
  filename,
  cachedData,
  importModuleDynamically: constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
})
script.runInThisContext()(exports, require, module, filename, __dirname)

/** Functions are compiled at their first call: by then most of those that a start needs have run. */
const WARM_MS = 20_000
const isMainProcess = process.argv.length < 3
if (isMainProcess && (!cachedData || script.cachedDataRejected))
  setTimeout(() => {
    const own = `${cacheFile}.${process.pid}`
    try {
      writeFileSync(own, Buffer.concat([hash, script.createCachedData()]))
      renameSync(own, cacheFile)
    } catch {
      // The folder can't be written, and the next start compiles again.
    }
  }, WARM_MS).unref()
