// The terminal looks for a window when it is loaded, and workers have none.
Object.assign(globalThis, { window: globalThis })
