export { detectIBPort, type IbDiscovery } from './ib-ports';
