import { createSocket } from 'node:dgram'
import { once } from 'node:events'

/** Reserved for examples: nobody is there, and nothing is sent. */
const SOMEWHERE = '192.0.2.1'

/** Under which other devices of the network reach this computer; null without a network. */
export async function findNetworkAddress(): Promise<string | null> {
  const socket = createSocket('udp4')
  try {
    // Of several networks, such as those of virtual machines, the system names the one that leads outside.
    socket.connect(9, SOMEWHERE)
    await once(socket, 'connect')
    return socket.address().address
  } catch {
    return null // No way leads outside: that is the answer.
  } finally {
    socket.close()
  }
}
