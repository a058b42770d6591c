// xterm reads `window` when it is loaded, but workers have none.
Object.assign(globalThis, { window: globalThis })
