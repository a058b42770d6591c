console.error('[window] The host is not built yet.')
