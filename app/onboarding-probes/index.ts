export { detectIbPort, type IbDiscovery } from './ib-ports';
