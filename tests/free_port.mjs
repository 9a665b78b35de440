// Finds a port for a server that a test is about to start.
//
// The system never chooses ports of this range by itself, so no other program takes one by chance.
// Test files run at the same time, so each process has ports of its own.

import { once } from 'node:events';
import { createServer } from 'node:net';

let next = 20_000 + ((process.pid * 32) % 12_000);

export async function freePort() {
    for (;;) {
        const server = createServer().listen(next++, '127.0.0.1');
        try {
            await once(server, 'listening');
        } catch {
            continue;
        }
        const { port } = server.address();
        server.close();
        await once(server, 'close');
        return port;
    }
}
