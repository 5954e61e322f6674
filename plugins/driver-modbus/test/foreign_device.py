"""A Modbus device of other makers: `foreign_device.py tcp <port>` or `foreign_device.py rtu <serial port>`."""

import asyncio
import sys

from pymodbus.datastore import ModbusSequentialDataBlock, ModbusServerContext, ModbusSlaveContext
from pymodbus.server import StartAsyncSerialServer, StartAsyncTcpServer
from pymodbus.transaction import ModbusRtuFramer

kind, place = sys.argv[1:]
device = ModbusSlaveContext(
    co=ModbusSequentialDataBlock(0, [0, 1] * 8),
    di=ModbusSequentialDataBlock(0, [1, 0] * 8),
    hr=ModbusSequentialDataBlock(0, [0x3FC0, 0] + [0] * 30),
    ir=ModbusSequentialDataBlock(0, list(range(32))),
    zero_mode=True,
)
context = ModbusServerContext(slaves=device, single=True)


async def serve():
    if kind == "tcp":
        await StartAsyncTcpServer(context, address=("127.0.0.1", int(place)))
    else:
        server = await StartAsyncSerialServer(context, framer=ModbusRtuFramer, port=place, baudrate=19200, defer_start=True)
        await server.start()
        await asyncio.Event().wait()


asyncio.run(serve())
