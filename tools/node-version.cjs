// Loaded before the other tools: old versions of Node.js can't even read them, and would show a syntax error instead of this sentence.
var version = process.versions.node.split('.').map(Number)
var major = version[0]
var minor = version[1]
if (major < 20 || (major === 20 && minor < 19) || major === 21 || (major === 22 && minor < 12)) {
  console.error(
    '\nOrvo needs Node.js 20.19, 22.12 or newer; this is ' +
      process.version +
      '. Debian 13 has one among its packages, and there is one for every system at https://nodejs.org/en/download.',
  )
  process.exit(1)
}
