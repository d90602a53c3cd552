import type { EventChannel } from '../platform/event-channel';
import type { ScannerService } from './service';

const ROOM = 'scanner-alerts';

/** A subscriber gets the alerts of the last scan at once, then those of each scan and its new ones. */
export function serveScannerAlerts(eventChannel: EventChannel, scanner: ScannerService): void {
  eventChannel.on('connection', (connection) => {
    connection.on('subscribe-scanner-alerts', () => {
      void connection.join(ROOM);
      connection.emit('scanner-alerts-snapshot', scanner.getAlerts());
    });
  });
  scanner.setScanListener((newAlerts) => {
    eventChannel.to(ROOM).emit('scanner-alerts-snapshot', scanner.getAlerts());
    if (newAlerts.length > 0) eventChannel.to(ROOM).emit('scanner-new-alerts', newAlerts);
  });
}
