import type { EventChannel } from '../platform/event-channel';
import type { ScannerService } from './service';

const ROOM = 'scanner-alerts';

/** A subscriber gets the alerts of the last scan at once, and each later scan's new ones. */
export function serveScannerAlerts(eventChannel: EventChannel, scanner: ScannerService): void {
  eventChannel.on('connection', (connection) => {
    connection.on('subscribe-scanner-alerts', () => {
      void connection.join(ROOM);
      connection.emit('scanner-alerts-snapshot', scanner.getAlerts());
    });
  });
  scanner.setNewAlertsListener((alerts) =>
    eventChannel.to(ROOM).emit('scanner-new-alerts', alerts),
  );
}
