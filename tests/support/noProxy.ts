/** The proxy of whoever runs the tests doesn't know their servers. */
for (const name of Object.keys(process.env)) if (/_proxy$/i.test(name)) delete process.env[name]
