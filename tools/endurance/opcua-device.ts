/*
 * Prepares a server on the loopback address with one folder for its variables; the caller adds
 * these through the returned function and starts the server itself.
 */
import { OPCUACertificateManager } from 'node-opcua-certificate-manager'
import { type DataType, setWarningLogger } from 'node-opcua-client'
import { OPCUAServer } from 'node-opcua-server'

/** An OPC UA server without tags, which has yet to start. The node id of a variable is "ns=1;s=<name>". */
export async function opcUaDevice(port: number, certificates: string) {
  setWarningLogger(() => {})
  const server = new OPCUAServer({
    port,
    host: '127.0.0.1',
    hostname: '127.0.0.1',
    serverCertificateManager: new OPCUACertificateManager({
      rootFolder: certificates,
      automaticallyAcceptUnknownCertificate: true,
    }),
  })
  // The address space exists only after this step, so the folder cannot be added earlier.
  await server.initialize()
  const addressSpace = server.engine.addressSpace!
  const namespace = addressSpace.getOwnNamespace()
  const plant = namespace.addFolder(addressSpace.rootFolder.objects, { browseName: 'Plant' })
  // The own namespace completes the id: "T1" gives "s=T1", found as "ns=1;s=T1", the address in
  // the project's tag.
  const addVariable = (name: string, dataType: DataType) =>
    namespace.addVariable({
      componentOf: plant,
      browseName: name,
      nodeId: `s=${name}`,
      dataType,
      minimumSamplingInterval: 100,
    })
  return { server, addVariable }
}
