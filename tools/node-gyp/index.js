#!/usr/bin/env node
// npm compiles `better-sqlite3` anew, though it comes built for every system. On a computer without Python and a C++
// compiler, as most with Windows are, the whole installation would fail at that: so npm finds this in place of `node-gyp`.
console.log('Nothing is compiled: the native modules come built.')
