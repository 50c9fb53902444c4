import { expect, it } from 'vitest';
import { findOfflinePlace } from './offline-places';

it.each([
  ['Times Square', 40.758, -73.9855, 'New York City, United States'],
  ['the Brandenburg Gate', 52.5163, 13.3777, 'Berlin, Germany'],
  ['Sanssouci', 52.4042, 13.0385, 'Potsdam, Germany'],
  ['the Eiffel Tower', 48.8584, 2.2945, 'Paris, France'],
  ['Nice, beside Monaco', 43.6951, 7.2655, 'Nice, France'],
  ['Strasbourg, on the German border', 48.5818, 7.751, 'Strasbourg, France'],
  ['Salzburg, on another', 47.7981, 13.047, 'Salzburg, Austria'],
  ['Aachen, where three countries meet', 50.7747, 6.0839, 'Aachen, Germany'],
  ['Vaduz', 47.1395, 9.5241, 'Vaduz, Liechtenstein'],
  ['Tijuana', 32.5149, -117.0382, 'Tijuana, Mexico'],
  ['San Juan', 18.4655, -66.1057, 'San Juan, Puerto Rico'],
  ['the Peak', 22.2759, 114.1455, 'Hong Kong, Hong Kong'],
  ['Ceuta', 35.8894, -5.3198, 'Ceuta, Spain'],
  ['Dakhla', 23.7, -15.93, 'Dakhla, Western Sahara'],
  ['Simferopol', 44.952, 34.102, 'Simferopol, Ukraine'],
  ['a village far from the city', 53.0989, 12.8899, 'Rheinsberg, Germany'],
  ['the open sea', 38, -40, /, Portugal$/],
  ['a country without towns', -77, 120, ', Antarctica'],
])('%s', async (_case, lat, lon, expected) => {
  const place = await findOfflinePlace(lat, lon);
  expect(`${place?.name}, ${place?.country}`).toMatch(expected);
});
