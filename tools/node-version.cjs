// This file is loaded before the other tools, because an old version of Node.js would only report a syntax error in them.
var version = process.versions.node.split('.').map(Number)
var major = version[0]
var minor = version[1]
if (major < 20 || (major === 20 && minor < 19) || major === 21 || (major === 22 && minor < 12)) {
  console.error(
    '\nOrvo needs Node.js 20.19, 22.12 or newer; this is ' +
      process.version +
      '. ' +
      (process.platform === 'linux' ? 'Debian 13 has one among its packages, and there' : 'There') +
      ' is one for every system at https://nodejs.org/en/download.',
  )
  process.exit(1)
}
