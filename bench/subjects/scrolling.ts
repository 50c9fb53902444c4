import type { Finding } from '../findings';
export async function scrolling(_folder: string): Promise<Finding[]> {
  return [];
}
